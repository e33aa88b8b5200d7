/** Output of a program as plain text. */
// oxlint-disable-next-line no-control-regex -- every colour begins with one
export const withoutColours = (text: string): string => text.replace(/\u001b\[[\d;]*[A-Za-z]/g, '');
