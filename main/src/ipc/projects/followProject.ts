import { existsSync, statSync } from 'node:fs';
import { isAbsolute, relative, resolve } from 'node:path';
import { hasCwdString } from '../../../../shared/types/panels';
import type { DatabaseService, Project } from '../../database';
import { moveProjectFolder } from '../../database/repositories/projectFolders';
import {
  findCommit,
  gitFoldersOf,
  isRepositoryRoot,
  isWorktreeOf,
  relinkWorktrees,
} from '../../services/git';
import type { PanelManager } from '../../services/panelManager';
import { isWithin } from '../../utils/isWithin';
import { type Refusal, refuse } from '../requests';
import type { StopSessionAgents } from '../sessions/sessionAgents';
import { takeConversationsAlong } from './takeConversationsAlong';

export interface ProjectMoveDeps {
  databaseService: DatabaseService;
  panelManager: PanelManager;
  stopSessionAgents: StopSessionAgents;
}

/** How many of the commits that its sessions began from tell a repository. */
const TELLING_COMMITS = 20;

/** Whether no repository is left at the project's place. A folder may be: agents that still write there make it anew. */
export const isProjectGone = ({ path }: Pick<Project, 'path'>): boolean =>
  !existsSync(path) || gitFoldersOf(path).length === 0;

/**
 * Somebody has moved the project's folder, and says where it is now. The records change last and together. All that
 * comes before can be done again, so after a failure the person only chooses once more.
 */
export async function followProject(
  deps: ProjectMoveDeps,
  project: Project,
  chosen: string,
): Promise<Refusal | undefined> {
  const { databaseService, panelManager, stopSessionAgents } = deps;
  const from = resolve(project.path);
  const to = resolve(chosen);
  // What lay beside the folder may have come along.
  const follow = (path: string) => {
    const place = isAbsolute(path) ? resolve(to, relative(from, path)) : path;
    return isWithin(path, from) || (!existsSync(path) && existsSync(place)) ? place : path;
  };
  const sessions = databaseService
    .getAllSessionsIncludingArchived()
    .filter(({ project_id }) => project_id === project.id);
  const live = sessions.filter(({ archived }) => !archived);
  const worktreesOf = (rows: readonly { worktree_path: string }[]) =>
    [...new Set(rows.map(({ worktree_path }) => worktree_path))].filter((path) => path && path !== from);

  if (!isAbsolute(chosen) || !statSync(to, { throwIfNoEntry: false })?.isDirectory()) {
    return refuse(`There is no folder at ${chosen}`);
  }
  if (!isProjectGone(project)) return refuse(`“${project.name}” is still at ${from}`);
  if (!(await isRepositoryRoot(to))) return refuse(`${to} is no git repository`);
  const commits = sessions.flatMap(({ base_commit }) => base_commit ?? []);
  if (!(await holdsAny(to, commits))) {
    return refuse(`${to} is another repository: it has none of the commits that “${project.name}” had`);
  }
  const worktrees = worktreesOf(live);
  if (worktrees.length > 0 && !worktrees.some((path) => isWorktreeOf(to, follow(path)))) {
    return refuse(
      `${to} is a copy without the worktrees of “${project.name}”. If these are lost, dismiss its sessions first`,
    );
  }

  for (const session of live) {
    await stopSessionAgents(session, panelManager.getPanelsForSession(session.id));
  }
  const places = [...worktrees, ...worktreesOf(databaseService.getRunWorktreeRefs(project.id))];
  await relinkWorktrees(to, places, follow);
  for (const place of [from, ...places]) await takeConversationsAlong(place, follow(place));
  for (const { id, type } of live.flatMap((session) => panelManager.getPanelsForSession(session.id))) {
    if (type !== 'terminal') continue;
    await panelManager.updateCustomState(id, (state) =>
      hasCwdString(state) ? { ...state, cwd: follow(state.cwd) } : state,
    );
  }
  // Nothing tells that it is the repository whose rules somebody has trusted.
  if (commits.length === 0) databaseService.updateProject(project.id, { permission_trust: null });
  moveProjectFolder(databaseService.getDb(), project.id, follow);
  return undefined;
}

/** True also where nothing is known of the repository. */
async function holdsAny(repository: string, commits: readonly string[]): Promise<boolean> {
  const telling = [...new Set(commits)].slice(-TELLING_COMMITS);
  for (const commit of telling) if (await findCommit(repository, commit)) return true;
  return telling.length === 0;
}
