/*
 * Completes typed addresses and takes finished ones apart for display.
 */
import type { WebTabSnapshot } from '../../../shared/types/webViewer';

const ON_THIS_MACHINE = /^(localhost|[\w-]+\.local(host)?|\d+(\.\d+){3}|\[[\da-f:]+\])(:\d+)?(?=[/?#]|$)/i;

/** What the person means by what they type: development servers speak plainly, everybody else in secret. */
export function completeAddress(typed: string): string {
  const text = typed.trim();
  // The "://" is required, or "localhost:5173" would pass for an address with the scheme
  // "localhost".
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(text)) return text;
  const isNamedAlone = /^[\w-]+(:\d+)?(?=[/?#]|$)/.test(text);
  return `${ON_THIS_MACHINE.test(text) || isNamedAlone ? 'http' : 'https'}://${text}`;
}

export interface AddressParts {
  scheme: string;
  host: string;
  rest: string;
}

export function partsOf(url: string): AddressParts | null {
  if (!URL.canParse(url)) return null;
  const { protocol, host, pathname, search, hash } = new URL(url);
  const path = pathname + search + hash;
  return { scheme: `${protocol}//`, host, rest: path === '/' ? '' : path };
}

export const nameOf = ({ title, currentUrl }: WebTabSnapshot): string =>
  title || partsOf(currentUrl ?? '')?.host || 'Page';
