import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { encodeCwd } from '../../../shared/utils/encodeCwd';

/** Where Claude Code keeps the conversations that were held in this folder, a file for each. */
export function conversationFolderOf(
  worktreePath: string,
  projectsRoot = join(homedir(), '.claude/projects'),
): string {
  return join(projectsRoot, encodeCwd(realPathOf(worktreePath)));
}

/** As Claude Code names a folder, or had named one that is gone, whatever links lead to it. */
export function realPathOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    const parent = dirname(path);
    return parent === path ? path : join(realPathOf(parent), basename(path));
  }
}
