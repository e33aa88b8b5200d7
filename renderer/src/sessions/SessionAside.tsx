import type { Place } from '../frame/place';
export function SessionAside(_: { place: Place }) {
  return null;
}
