import { z } from 'zod';
import { remembered } from '../data/remembered';
import { Value } from '../data/store';

export const THEMES = ['paper', 'light', 'dark'] as const;
export type Theme = (typeof THEMES)[number];

/** The document's own scripts have read the stored name before anything was painted. */
const current = THEMES.find((theme) => document.documentElement.classList.contains(theme)) ?? 'paper';

export const theme = new Value<Theme>(current);

/** Dark while the system is, and else the look that the person chose last by day. */
export const followedSystem = remembered(
  'followedSystem',
  z.object({ byDay: z.enum(['paper', 'light']) }).optional(),
  undefined,
);

const systemDarkness = matchMedia('(prefers-color-scheme: dark)');

/** Tells which theme the system asks for, now and whenever that changes. Answers the way to stop. */
export function followSystem(tell: (wanted: Theme) => void): () => void {
  const look = () => {
    const followed = followedSystem.get();
    if (followed) tell(systemDarkness.matches ? 'dark' : followed.byDay);
  };
  look();
  systemDarkness.addEventListener('change', look);
  const stop = followedSystem.subscribe(look);
  return () => {
    systemDarkness.removeEventListener('change', look);
    stop();
  };
}

export function chooseTheme(chosen: Theme): void {
  for (const element of [document.documentElement, document.body]) {
    element.classList.remove(...THEMES);
    element.classList.add(chosen);
  }
  localStorage.setItem('theme', chosen);
  theme.set(chosen);
}
