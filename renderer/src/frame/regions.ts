/** Where the focus was in each part of the frame, so that coming back continues there. */
const lastFocused = new WeakMap<Element, HTMLElement>();

/** Puts the focus into the next part of the frame: rail, sheet, aside, and round again. */
export function focusNextRegion(): void {
  const regions = [...document.querySelectorAll<HTMLElement>('[data-region]')];
  const here = regions.findIndex((region) => region.contains(document.activeElement));
  const left = regions[here];
  if (left && document.activeElement instanceof HTMLElement) lastFocused.set(left, document.activeElement);
  const next = regions[(here + 1) % regions.length];
  if (!next) return;
  const before = lastFocused.get(next);
  (before?.isConnected ? before : next).focus();
}
