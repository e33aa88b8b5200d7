import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { LoggerLike } from '../../../../../shared/types/seams';
import type { BundleDocument } from '../../../orchestrator/builtInWorkflows';
import { resolveWithinRoot } from '../../../utils/resolveWithinRoot';

/** What a run brings into its worktree for Claude Code: slash commands, agents, and scripts for its workflows. */
export interface WorktreeBundle {
  commands: readonly BundleDocument[];
  agents: readonly BundleDocument[];
  scripts: readonly BundleDocument[];
}

type BundlePart = keyof WorktreeBundle;

const PLACES: Record<BundlePart, { folder: string; ending: string }> = {
  commands: { folder: '.claude/commands', ending: '.md' },
  agents: { folder: '.claude/agents', ending: '.md' },
  scripts: { folder: '.claude/workflows', ending: '.js' },
};

/** Tells our files from the user's own, which stand in the same folders. */
const PREFIX = 'halvoran-';

/** The files of a part, for git's exclude file. A project may be a folder within its repository. */
export function bundlePattern(part: BundlePart): string {
  const { folder, ending } = PLACES[part];
  return `**/${folder}/${PREFIX}*${ending}`;
}

/** Throws when a link of the repository leads it out of the worktree, where nothing is ours to write or delete. */
export function bundleFolder(worktreePath: string, part: BundlePart): string {
  const { folder } = PLACES[part];
  return resolveWithinRoot(worktreePath, join(worktreePath, folder), folder);
}

export class WorkflowBundleWriter {
  constructor(private readonly logger: LoggerLike) {}

  /** Replaces the earlier bundle. Answers the number of files, or null when there is nothing to write. */
  write(worktreePath: string, bundle: WorktreeBundle): number | null {
    const written = bundle.commands.length + bundle.agents.length + bundle.scripts.length;
    if (written === 0) return null;
    this.clear(worktreePath, 'commands');
    this.clear(worktreePath, 'agents');
    // Only agents in terminals use scripts, and another one may work in the same folder.
    if (bundle.scripts.length > 0) this.clear(worktreePath, 'scripts');
    for (const part of Object.keys(PLACES) as BundlePart[]) {
      if (bundle[part].length === 0) continue;
      const folder = bundleFolder(worktreePath, part);
      mkdirSync(folder, { recursive: true });
      for (const { name, content } of bundle[part]) {
        writeFileSync(join(folder, `${PREFIX}${name}${PLACES[part].ending}`), content);
      }
    }
    this.logger.debug('[WorkflowBundleWriter] wrote the workflow bundle', { worktreePath, written });
    return written;
  }

  /** Takes all our files away, those of the agents too. */
  remove(worktreePath: string): void {
    for (const part of Object.keys(PLACES) as BundlePart[]) this.clear(worktreePath, part);
  }

  private clear(worktreePath: string, part: BundlePart): void {
    for (const file of ownFiles(worktreePath, part)) rmSync(file, { force: true });
  }
}

function ownFiles(worktreePath: string, part: BundlePart): string[] {
  try {
    const folder = bundleFolder(worktreePath, part);
    return readdirSync(folder)
      .filter((file) => file.startsWith(PREFIX) && file.endsWith(PLACES[part].ending))
      .map((file) => join(folder, file));
  } catch {
    return []; // a worktree without the folder has nothing of ours
  }
}
