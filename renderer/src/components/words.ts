/** "1 file", "3 files" */
export const counted = (count: number, thing: string): string => `${count} ${thing}${count === 1 ? '' : 's'}`;

export const capitalised = (words: string): string => words.charAt(0).toUpperCase() + words.slice(1);

/** What a file or folder is called, on any system. */
export const nameInPath = (path: string): string => path.split(/[\\/]/).findLast(Boolean) ?? path;
