import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { encodeCwd } from '../../../shared/utils/encodeCwd';

/** Where Claude Code keeps the conversations that were held in this folder, a file for each. */
export function conversationFolderOf(
  worktreePath: string,
  projectsRoot = join(homedir(), '.claude/projects'),
): string {
  return join(projectsRoot, encodeCwd(realPathOf(worktreePath)));
}

/** As Claude Code names a folder, whatever links lead to it. */
export function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path; // a worktree that is gone has no links either
  }
}
