/*
 * Answers the page's requests about projects: adding, listing, changing, deleting, and running
 * their scripts. `registerProjectHandlers` ties the channels to their work, most of which is done
 * by the database, the worktree manager and the functions in `./projects`. A new folder passes
 * through `addProject`; a changed path goes through `moveProject` before the other changes are
 * saved. Both first ask `refuseKnownPlace`, which compares folders with links resolved, so that
 * one folder does not become two projects. Expected failures travel back as refusals.
 */
import { realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { isAbsolute, resolve } from 'node:path';
import { z } from 'zod';
import type { ListedProject, NewProject, NewProjectAnswer, Project } from '../../../shared/types/project';
import type { DatabaseService } from '../database';
import { isRepositoryRoot, repositoryAround } from '../services/git';
import type { GitStatusManager } from '../services/gitStatusManager';
import type { Messaging } from '../shell';
import { errorMessage } from '../utils/errorMessage';
import { isWithin } from '../utils/isWithin';
import { withLock } from '../utils/mutex';
import {
  beginHistory,
  deleteProjectWithSessions,
  followProject,
  isEstablishedRepo,
  isProjectGone,
  type ProjectDeletionDeps,
  type ProjectMoveDeps,
  startProjectScript,
  stopProjectScriptInternal,
} from './projects';
import { answering, answeringWithReason, answerRequests, type Refusal, refuse } from './requests';
import { validateInput } from './validateInput';

/**
 * Extends what deletion and moving need, so the same `deps` can be handed on to
 * `deleteProjectWithSessions` and `followProject` as they are.
 */
export interface ProjectHandlerDeps extends ProjectDeletionDeps, ProjectMoveDeps {
  gitStatusManager: Pick<GitStatusManager, 'refreshGitStatusForProject'>;
  /** Asks the user about the rules that came with the repository. */
  askAboutTrust: (projectId: number) => void;
}

/**
 * Trimming comes before the length check, so a name of blanks is refused, and the trimmed text is
 * what gets saved.
 */
const filledText = z.string().trim().min(1);
/**
 * May be missing, null or empty.
 */
const optionalText = z.string().nullish();

const newProject: z.ZodType<NewProject> = z.object({
  name: filledText,
  path: filledText.refine(isAbsolute, 'must be an absolute path'),
  systemPrompt: optionalText,
  runScript: optionalText,
  buildScript: optionalText,
  defaultPermissionMode: optionalText,
  openIdeCommand: optionalText,
  initGit: z.boolean().optional(),
});

export function registerProjectHandlers(
  messaging: Pick<Messaging, 'handle'>,
  deps: ProjectHandlerDeps,
): void {
  const { databaseService, sessionManager, worktreeManager, gitStatusManager, logger } = deps;

  /** Ids come as numbers or as their text. */
  const withProject = async <Answer>(
    projectId: unknown,
    work: (project: Project) => Promise<Answer>,
  ): Promise<Answer | Refusal> => {
    // Both 7 and '7' find project 7. Without a row `work` does not run, so the handlers that use
    // this need no check of their own.
    const project = databaseService.getProject(Number(projectId));
    return project ? work(project) : refuse('Project not found');
  };

  answerRequests(messaging, {
    'projects:create': async (request) => {
      // The schema is checked before anything touches the disk; a failed check returns its message
      // as a refusal.
      const input = validateInput(newProject, request, 'projects:create');
      if (!input.ok) return refuse(input.error);
      return answeringWithReason(logger, 'Failed to create project', () => addProject(deps, input.value));
    },

    'projects:get-all': () =>
      answering(logger, 'Failed to get projects', async () => ({
        success: true,
        data: await Promise.all(databaseService.getAllProjects().map(toListedProject)),
      })),

    'projects:update': (projectId, changes) =>
      answering(logger, 'Failed to update project', async () => {
        const id = Number(projectId);
        // The path is split off because a new one is more than a changed column: worktrees,
        // conversations and sessions have to follow. `updateProject` below gets the rest.
        const { path, ...others } = changes;
        // Another window may be asked the same.
        const refusal = await withLock(`project-folder-${id}`, () => moveProject(deps, id, path), Infinity);
        // A refused move ends the request here, so changes sent along with the path are not saved
        // either.
        if (refusal) return refusal;
        // Comes after the move, so the row that is returned and announced has the new path, even
        // when `others` is empty.
        const project = databaseService.updateProject(id, others);
        if (project) sessionManager.emit('project:updated', project);
        return { success: true, data: project };
      }),

    'projects:reorder': (order) =>
      answering(logger, 'Failed to reorder projects', () => {
        databaseService.reorderProjects(order);
        return { success: true };
      }),

    'projects:delete': (projectId) =>
      answering(logger, 'Failed to delete project', () =>
        withProject(projectId, async (project) => {
          await deleteProjectWithSessions(deps, project);
          return { success: true };
        }),
      ),

    'projects:detect-branch': async (path) => {
      // A failure here is no error for the page: it is logged, and `main` is given as a usable
      // guess.
      try {
        return { success: true, data: await worktreeManager.getProjectMainBranch(path) };
      } catch (error) {
        logger.info('[Main] Could not detect branch:', { error: errorMessage(error) });
        return { success: true, data: 'main' };
      }
    },

    'projects:list-branches': (projectId) =>
      answering(logger, 'Failed to list branches', () =>
        withProject(projectId, async ({ path }) => ({
          success: true,
          data: await worktreeManager.listBranches(path),
        })),
      ),

    'projects:get-running-script': () =>
      answering(logger, 'Failed to get running project script', () => ({
        success: true,
        data: deps.scriptExecutionTracker.getRunningScriptId('project'),
      })),

    'projects:run-script': (projectId, sessionId) =>
      answeringWithReason(logger, 'Failed to run project script', () =>
        withProject(projectId, (project) => startProjectScript(deps, project, sessionId)),
      ),

    'projects:stop-script': (projectId) =>
      stopProjectScriptInternal(deps, projectId === undefined ? undefined : Number(projectId)),

    'projects:refresh-git-status': (project) =>
      answering(logger, 'Failed to refresh git status', async () => {
        await gitStatusManager.refreshGitStatusForProject(Number(project.projectId));
        return { success: true };
      }),
  });
}

/**
 * Returns undefined both after a move and when there was nothing to move; a refusal means that the
 * recorded path is unchanged.
 */
async function moveProject(
  deps: ProjectHandlerDeps,
  id: number,
  path: string | undefined,
): Promise<Refusal | undefined> {
  const { databaseService, sessionManager, gitStatusManager, logger, askAboutTrust } = deps;
  const known = databaseService.getProject(id);
  // Covers updates that do not mention the path, and the second of two equal requests: it waited
  // for the lock, reads the row afresh and finds the path there already.
  if (!known || path === undefined || path === known.path) return undefined;
  // The check for a known place comes first, and `followProject`, which stops agents and relinks
  // worktrees, runs only if it finds nothing. A link to a project's present folder is refused here
  // too, since both resolve to one place.
  const refusal =
    refuseKnownPlace(databaseService, path) ??
    (await answeringWithReason(logger, 'Failed to move project', () => followProject(deps, known, path)));
  if (refusal) return refusal;
  // The move wrote new worktree paths straight to the database, so the session manager has to read
  // its sessions again or it would go on with the old ones.
  for (const session of databaseService.getAllSessions(id)) {
    sessionManager.refreshSessionFromDatabase(session.id);
  }
  // Not awaited: the answer need not wait for git to look at the worktrees.
  void gitStatusManager.refreshGitStatusForProject(id);
  // `followProject` clears the trust if no session has a base commit to recognise the repository
  // by, so the question may be open again.
  askAboutTrust(id);
  return undefined;
}

async function addProject(
  { databaseService, askAboutTrust }: ProjectHandlerDeps,
  { initGit, ...given }: NewProject,
): Promise<NewProjectAnswer> {
  const path = resolve(given.path); // without a slash at its end
  // A missing path gives undefined instead of throwing, and a file is not a directory, so both end
  // in the same refusal.
  if (!statSync(path, { throwIfNoEntry: false })?.isDirectory())
    return refuse(`There is no folder at ${path}`);
  const taken = refuseKnownPlace(databaseService, path);
  if (taken) return taken;
  // The root of an existing repository skips this block, and `initGit` has no effect on it. For
  // other folders the order counts: the surrounding repository and the home folder are ruled out
  // before consent is looked at, so consent cannot override them.
  if (!(await isRepositoryRoot(path))) {
    const around = await repositoryAround(path);
    if (around) return refuse(`This folder is part of the repository at ${around}. Add that one`);
    // Its history would hold every private key, and a copy for each agent all of the person's files.
    if (isWithin(placeOf(homedir()), placeOf(path)))
      return refuse('This folder holds all your files. Choose that of one project');
    // The `reason` sets this refusal apart from the others, so a caller can offer to make a
    // repository and ask again with `initGit`.
    if (!initGit) return { ...refuse('This folder is not a git repository'), reason: 'not_a_repository' };
    // Runs before the row is created: if git fails, no project is left pointing at a folder
    // without a history.
    await beginHistory(path);
  }
  // Saves the resolved `path`, not `given.path`: '/work/shop/' is recorded as '/work/shop'.
  const project = databaseService.createProject(
    given.name,
    path,
    given.systemPrompt,
    given.runScript,
    given.buildScript,
    given.defaultPermissionMode,
    given.openIdeCommand,
  );
  askAboutTrust(project.id);
  return { success: true, data: project };
}

/**
 * `getAllProjects` is taken out of its object and called on its own, so it has to work without
 * `this`.
 */
function refuseKnownPlace(
  { getAllProjects }: Pick<DatabaseService, 'getAllProjects'>,
  path: string,
): Refusal | undefined {
  // Resolved once here and then compared with the place of each recorded project. With a project
  // at /work/shop and a link /shop to it, both come out as /work/shop.
  const place = placeOf(path);
  const known = getAllProjects().find((project) => placeOf(project.path) === place);
  return known && refuse(`This folder is the project “${known.name}” already`);
}

/** The same for every link that leads there. */
function placeOf(path: string): string {
  // A path that cannot be resolved stands for itself, so a project whose folder is gone is still
  // matched by its recorded path and does not break the search for the others.
  try {
    return realpathSync.native(path);
  } catch {
    return path; // it is gone
  }
}

/**
 * For a project that is gone, `established_repo` is false without asking about its history, as
 * there is no repository left to look into.
 */
async function toListedProject(project: Project): Promise<ListedProject> {
  const is_gone = isProjectGone(project);
  return { ...project, is_gone, established_repo: !is_gone && (await isEstablishedRepo(project.path)) };
}
