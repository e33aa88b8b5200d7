/** One word of a shell's command line that stands for exactly this text. */
export function escapeShellArg(text: string): string {
  // Nothing is special between single quotes but the quote itself, and in fish also the backslash. Both are written
  // outside: close, the escaped character, open again.
  return `'${text.replace(/['\\]/g, "'\\$&'")}'`;
}
