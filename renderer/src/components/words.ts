/** "1 file", "3 files" */
export const counted = (count: number, thing: string): string => `${count} ${thing}${count === 1 ? '' : 's'}`;

/** "840", "48.2k", "1.2m" */
export const inThousands = (count: number): string =>
  new Intl.NumberFormat('en', { notation: 'compact', maximumSignificantDigits: 3 })
    .format(count)
    .toLowerCase();

export const capitalised = (words: string): string => words.charAt(0).toUpperCase() + words.slice(1);

/** What a text in Markdown says, for where there is one line for it. */
export const withoutMarkdown = (text: string): string =>
  text
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, '$1')
    .replace(/^\s*(?:#{1,6}|>|[-*+]|\d+\.)\s+/gm, '')
    .replace(/(\*\*|__|~~|`+)(.+?)\1/g, '$2')
    .replace(/(^|\s)([*_])(\S(?:.*?\S)?)\2(?=\W|$)/g, '$1$3');

/** What a file or folder is called, on any system. */
export const nameInPath = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;

/** "312 B", "40 kB", "1.9 GB" */
export function inBytes(size: number): string {
  if (size < 1000) return `${size} B`;
  if (size < 1_000_000) return `${Math.round(size / 1000)} kB`;
  return size < 1_000_000_000
    ? `${(size / 1_000_000).toFixed(1)} MB`
    : `${(size / 1_000_000_000).toFixed(1)} GB`;
}
