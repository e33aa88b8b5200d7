/*
 * Answers two requests about a checkout: finding files and folders by a part of their path, and
 * throwing away uncommitted changes. A search turns the session or project into a folder, confines
 * that to the checkout, lets git list the paths, then filters, ranks and checks them against the
 * disk. A failed search comes back as an answer with an empty list, not as an exception.
 */
import { stat } from 'node:fs/promises';
import { basename, dirname, join, normalize } from 'node:path';
import type { LoggerLike } from '../../../shared/types/seams';
import type { WorkspaceFileMatch } from '../../../shared/types/workspaceFiles';
import type { WorkspaceFileOps } from '../orchestrator/rpc/contracts/workspaceFileOps';
import { askGit, gitErrorText, isPartOfOtherCheckout } from '../services/git';
import type { SessionManager } from '../services/sessionManager';
import { errorMessage } from '../utils/errorMessage';
import { resolveWithinRoot } from '../utils/resolveWithinRoot';
import { answeringWithReason, refuse } from './requests';

export { resolveWithinRoot } from '../utils/resolveWithinRoot';

export interface FileOpsDeps {
  sessionManager: Pick<SessionManager, 'getSession' | 'getProjectById'>;
  logger: LoggerLike;
}

const MAX_MATCHES = 100;

export function createFileOps({ sessionManager, logger }: FileOpsDeps): WorkspaceFileOps {
  return {
    async search({ sessionId, projectId, query, directory = '' }) {
      try {
        const worktreePath = sessionId
          ? sessionManager.getSession(sessionId)?.worktreePath
          : sessionManager.getProjectById(projectId ?? 0)?.path;
        if (!worktreePath) throw new Error(`Session not found: ${sessionId}`);
        // Just a whole part `..` is refused: `../x` is, `a..b` is not.
        if (query.split(/[\\/]/).includes('..')) throw new Error('A search does not lead out of its folder');
        const folder = resolveWithinRoot(worktreePath, join(worktreePath, directory), 'Search directory');
        return { success: true, files: await findFiles(folder, query) };
      } catch (error) {
        logger.error('[IPC] Failed to search files', { error: errorMessage(error) });
        return { success: false, error: errorMessage(error), files: [] };
      }
    },

    gitRestore: ({ sessionId }) =>
      answeringWithReason(logger, 'Git restore failed', async () => {
        const session = sessionManager.getSession(sessionId);
        if (!session) return refuse(`Session not found: ${sessionId}`);
        const { worktreePath, isMainRepo, inPlace } = session;
        if (!isMainRepo && !inPlace && (await isPartOfOtherCheckout(worktreePath))) {
          return refuse('Session or worktree path not found'); // or the user's own edits would go
        }
        try {
          // `reset` restores tracked files and the index and drops files that were staged as new;
          // `clean` then removes untracked files and folders. Ignored files stay, since `-x` is
          // not given.
          await askGit(worktreePath, ['reset', '--hard', 'HEAD']);
          await askGit(worktreePath, ['clean', '-fd']);
        } catch (error) {
          return refuse(`Git restore failed: ${gitErrorText(error)}`);
        }
        return { success: true };
      }),
  };
}

async function findFiles(folder: string, query: string): Promise<WorkspaceFileMatch[]> {
  // An empty query stays an empty string, which every path contains, so it gives the shortest
  // paths up to the limit.
  const wanted = query.trim().toLowerCase();
  const ranked = (await listPaths(folder))
    .filter((path) => path.toLowerCase().includes(wanted) && !`${path}/`.includes('worktrees/'))
    .map((path) => ({ path, rank: rankOf(path, wanted) }))
    .sort((a, b) => a.rank - b.rank || a.path.length - b.path.length || a.path.localeCompare(b.path));

  const matches: WorkspaceFileMatch[] = [];
  // The limit counts what was found on disk, so deleted paths do not use up a place.
  for (const { path } of ranked) {
    if (matches.length === MAX_MATCHES) break;
    const facts = await stat(join(folder, path)).catch(() => null); // git still lists what was deleted
    if (facts)
      matches.push({ path: normalize(path), isDirectory: facts.isDirectory(), name: basename(path) });
  }
  return matches;
}

/** Every file that git does not ignore, and every folder, with slashes and relative to `folder`. */
async function listPaths(folder: string): Promise<string[]> {
  // With `-z` git ends each path with a NUL and leaves unusual names unquoted, so the two outputs
  // can be joined and split again.
  const list = (...options: string[]) => askGit(folder, ['ls-files', '-z', '--exclude-standard', ...options]);
  // The first list holds tracked and untracked files; the second adds untracked folders, empty
  // ones too, which have no file to betray them.
  const [files, emptyFolders] = await Promise.all([
    list('--cached', '--others'),
    list('--others', '--directory'),
  ]);
  const paths = new Set(`${files}${emptyFolders}`.split('\0').map((path) => path.replace(/\/$/, '')));
  // `src/login/a.ts` adds `src/login`, which adds `src`, which adds `.`. There it ends, as the
  // folder of `.` is `.` again.
  for (const path of paths) paths.add(dirname(path)); // a set goes on through what is added meanwhile
  for (const itself of ['', '.']) paths.delete(itself);
  return [...paths];
}

/** People mostly type how a name begins. */
function rankOf(path: string, wanted: string): number {
  // For `login`, `src/login.ts` ranks 0, `src/new-login.ts` 1 and `src/login/form.ts` 2.
  const name = basename(path).toLowerCase();
  return name.startsWith(wanted) ? 0 : name.includes(wanted) ? 1 : 2;
}
