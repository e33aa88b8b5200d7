import { Value } from '../data/store';

export const THEMES = ['paper', 'light', 'dark'] as const;
export type Theme = (typeof THEMES)[number];

/** The document's own scripts have read the stored name before anything was painted. */
const current = THEMES.find((theme) => document.documentElement.classList.contains(theme)) ?? 'paper';

export const theme = new Value<Theme>(current);

export function chooseTheme(chosen: Theme): void {
  for (const element of [document.documentElement, document.body]) {
    element.classList.remove(...THEMES);
    element.classList.add(chosen);
  }
  localStorage.setItem('theme', chosen);
  theme.set(chosen);
}
