/**
 * Names the widths a page can be shown at; 'full' has no pixel count, so pixelsOf answers
 * undefined and no maximum applies.
 */
export type PageWidth = 'full' | 'tablet' | 'phone';

export const PAGE_WIDTHS: readonly { id: PageWidth; label: string; pixels?: number }[] = [
  { id: 'full', label: 'Full' },
  { id: 'tablet', label: 'Tablet', pixels: 820 },
  { id: 'phone', label: 'Phone', pixels: 390 },
];

export const pixelsOf = (width: PageWidth): number | undefined =>
  PAGE_WIDTHS.find(({ id }) => id === width)?.pixels;
