/** One word of a POSIX command line that stands for exactly this text. */
export function escapeShellArg(text: string): string {
  // Nothing is special between single quotes, so only they need care: close, an escaped quote, open again.
  return `'${text.replaceAll("'", "'\\''")}'`;
}
