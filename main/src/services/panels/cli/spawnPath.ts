import { delimiter, dirname, isAbsolute } from 'node:path';

/**
 * The PATH of an agent and of all it starts. The folder of the script runtime comes first, so that tools
 * written for Node run on the one we found.
 */
export function agentSearchPath(scriptRuntime: string | undefined, shellPath: string): string {
  // A bare name has no folder, and "." on a PATH would look for commands in the worktree.
  if (!scriptRuntime || !isAbsolute(scriptRuntime)) return shellPath;
  return `${dirname(scriptRuntime)}${delimiter}${shellPath}`;
}
