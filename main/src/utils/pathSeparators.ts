/**
 * For matching only: a backslash is an ordinary character in file names of macOS and Linux, so the result may
 * name another file there.
 */
export function normalizePathSeparators(path: string): string {
  return path.replaceAll('\\', '/');
}
