/** What becomes of one wish for a session: a place to work in, a row, and everybody told. */
import { existsSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import type { AgentProvider } from '../../../../shared/agents/providers';
import type { AgentRuntime } from '../../../../shared/agents/runtimes';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { Session } from '../../../../shared/types/session';
import type { Project } from '../../database';
import { gitIdentityFallbackArgs } from '../../utils/gitIdentity';
import { isWithin } from '../../utils/isWithin';
import { askGit, branchExists, hasBranchesAt, isRepositoryRoot, resolveGitRefToSha } from '../git';
import { ensureGitExcludeEntries } from '../git/gitExclude';
import type { PanelManager } from '../panelManager';
import type { SessionManager } from '../sessionManager';
import type { WorktreeManager } from '../worktreeManager';
import { generateSessionNameFromPrompt, toBranchName } from './sessionNames';

export interface SessionJobData {
  /** Empty for a session that waits for its first message. */
  prompt: string;
  /** The wanted name of worktree and branch. The same one in every job of a batch. */
  worktreeTemplate: string;
  /** The place in a batch, from 0. */
  index?: number;
  /** "approve" or "ignore". */
  permissionMode?: string;
  projectId: number;
  baseBranch?: string;
  toolType?: string;
  /** Opens a chat with these settings at once. */
  claudeConfig?: { model?: string; fastMode?: boolean };
  agentProvider?: AgentProvider;
  agentRuntime?: AgentRuntime;
  agentModel?: string;
  /** Work in the project's own checkout. */
  inPlace?: boolean;
}

export interface SessionJobDeps {
  sessionManager: SessionManager;
  worktreeManager: WorktreeManager;
  panelManager: PanelManager;
  logger: LoggerLike;
}

interface Workspace {
  worktreeName: string;
  worktreePath: string;
  baseCommit?: string;
  baseBranch?: string;
  /** Leaves the project as it was. */
  discard: () => Promise<void>;
}

export async function createRequestedSession(deps: SessionJobDeps, job: SessionJobData): Promise<Session> {
  const { sessionManager, panelManager } = deps;
  const project = sessionManager.getProjectById(job.projectId);
  if (!project) throw new Error(`Project with ID ${job.projectId} not found`);
  const { discard, ...workspace } = job.inPlace
    ? await projectCheckout(deps, project, job)
    : await newWorktree(deps, project, job);

  let session: Session;
  try {
    session = await sessionManager.createSession({
      ...job,
      ...workspace,
      name: displayName(job, workspace.worktreeName),
    });
  } catch (error) {
    await discard().catch((cause) =>
      deps.logger.warn(`[TaskQueue] ${workspace.worktreePath} could not be removed again`, {
        error: String(cause),
      }),
    );
    throw error;
  }

  await panelManager.ensureDiffPanel(session.id);
  if (job.prompt) sessionManager.addInitialPromptMarker(session.id, job.prompt);
  if (job.claudeConfig) {
    const chat = await panelManager.createPanel({ sessionId: session.id, type: 'claude', title: 'Chat' });
    sessionManager.db.updatePanelSettings(chat.id, job.claudeConfig);
  }
  sessionManager.emitSessionCreated(session);
  return session;
}

/** Sessions of one batch come from the same prompt and are told apart by number. */
function displayName({ prompt, index = 0 }: SessionJobData, worktreeName: string): string {
  if (!prompt.trim()) return worktreeName;
  const name = generateSessionNameFromPrompt(prompt);
  return index > 0 ? `${name} ${index + 1}` : name;
}

async function projectCheckout(
  { worktreeManager }: SessionJobDeps,
  { path }: Project,
  job: SessionJobData,
): Promise<Workspace> {
  return {
    worktreeName: toBranchName(job.worktreeTemplate),
    worktreePath: path,
    baseCommit: (await resolveGitRefToSha(path, 'HEAD')) ?? undefined,
    baseBranch: await worktreeManager.getProjectMainBranch(path).catch(() => undefined), // a detached HEAD has none
    discard: async () => {}, // the checkout is the user's
  };
}

async function newWorktree(deps: SessionJobDeps, project: Project, job: SessionJobData): Promise<Workspace> {
  const { worktreeManager, logger } = deps;
  const { path, worktree_folder: folder } = project;
  const { baseDir } = worktreeManager.getProjectPaths(path, folder);
  await ensureFirstCommit(path);
  await hideFromProject(path, baseDir, logger);

  const { name, release } = await claimFreeName(path, baseDir, toBranchName(job.worktreeTemplate));
  try {
    const { worktreePath, baseCommit, baseBranch } = await worktreeManager.createWorktree(
      path,
      name,
      undefined,
      job.baseBranch,
      folder,
    );
    const discard = async () => {
      await worktreeManager.removeWorktreeByPath(path, worktreePath);
      await worktreeManager.deleteBranch(path, name, { force: true });
    };
    return { worktreeName: name, worktreePath, baseCommit, baseBranch, discard };
  } finally {
    release();
  }
}

/** Paths whose worktree is being made, by jobs that run side by side. */
const claimedPaths = new Set<string>();

/**
 * The wanted name, or the first numbered one that is free both as a folder and as a branch. A branch that exists
 * would bring its old commits along.
 */
async function claimFreeName(
  projectPath: string,
  baseDir: string,
  wanted: string,
): Promise<{ name: string; release: () => void }> {
  const parts = wanted.split('/');
  let numbered = parts.length - 1;
  for (let attempt = 1; ; attempt++) {
    const name = parts
      .map((part, at) => (at === numbered && attempt > 1 ? `${part}-${attempt}` : part))
      .join('/');
    const place = join(baseDir, name);
    const others = [...claimedPaths];
    // Neither git nor the disk has room for "feature/login" beside "feature", and a number at its end helps nothing.
    if (others.some((other) => other !== place && isWithin(place, other))) numbered = 0;
    if (others.some((other) => isWithin(place, other) || isWithin(other, place))) continue;
    claimedPaths.add(place);
    const release = () => void claimedPaths.delete(place);
    if (await isBelowOther(projectPath, baseDir, name)) numbered = 0;
    else if (!existsSync(place) && !(await hasBranchesAt(projectPath, name))) return { name, release };
    release();
  }
}

async function isBelowOther(projectPath: string, baseDir: string, name: string): Promise<boolean> {
  for (let above = dirname(name); above !== '.'; above = dirname(above)) {
    if (existsSync(join(baseDir, above, '.git')) || (await branchExists(projectPath, above))) return true;
  }
  return false;
}

/** Worktrees that lie inside the project must not show up as its new files. */
async function hideFromProject(projectPath: string, baseDir: string, logger: LoggerLike): Promise<void> {
  const [first, ...rest] = relative(projectPath, baseDir).split(sep);
  if (!first || first === '..') return;
  const entry = `/${[first, ...rest].join('/')}/`;
  await ensureGitExcludeEntries(projectPath, [entry], { logger, label: '[TaskQueue]' });
}

/** A worktree needs a commit to start from. The empty one we make touches neither files nor staged changes. */
async function ensureFirstCommit(projectPath: string): Promise<void> {
  if (await resolveGitRefToSha(projectPath, 'HEAD')) return;
  if (!(await isRepositoryRoot(projectPath))) {
    throw new Error(
      `No git repository is left at ${projectPath}. Put it back, or make a new one there with "git init".`,
    );
  }
  const emptyTree = (await askGit(projectPath, ['hash-object', '-w', '-t', 'tree', '--stdin'])).trim();
  const identity = await gitIdentityFallbackArgs(projectPath);
  const commit = ['commit-tree', '-m', 'Initial commit', emptyTree];
  const id = (await askGit(projectPath, [...identity, ...commit])).trim();
  try {
    await askGit(projectPath, ['update-ref', 'HEAD', id, '']); // only while there is still none
  } catch (error) {
    if (!(await resolveGitRefToSha(projectPath, 'HEAD'))) throw error;
  }
}
