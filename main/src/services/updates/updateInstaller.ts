export interface InstallCommand {
  command: string;
  args: string[];
}

/** Unpacks beside the program, so that exchanging the two is mere renaming. Whichever stands there then opens. */
const REPLACE_MAC_PROGRAM = `
new="$2.update" old="$2.old"
rm -rf "$new" "$old"
ditto -xk "$1" "$new" && mv "$2" "$old" && { mv "$new"/*.app "$2" || mv "$old" "$2"; }
rm -rf "$new" "$old"
open -n "$2"`;

/**
 * What puts the downloaded version in the place of the running one, once this process has ended. Null when the
 * program does not lie where an installed one would.
 */
export function installCommand(
  file: string,
  platform: NodeJS.Platform,
  executable: string,
): InstallCommand | null {
  if (platform === 'win32') return { command: file, args: [] }; // it asks and reports by itself
  const bundle = /^.+?\.app(?=\/)/.exec(executable)?.[0];
  if (platform !== 'darwin' || !bundle || !file.endsWith('.zip')) return null;
  return { command: '/bin/sh', args: ['-c', REPLACE_MAC_PROGRAM, 'update', file, bundle] };
}
