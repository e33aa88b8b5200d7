import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { statement } from '../../database/statement';
import { ArtifactRouter } from '../../orchestrator/artifactRouter';
import { PROTOTYPE_FOLDER } from '../../orchestrator/mcpServer';
import { resolveWithinRoot } from '../../utils/resolveWithinRoot';
import { writeOwnFile } from '../../utils/writeOwnFile';
import { runClaudeSdkSessionPreflights } from '../claudeSdkPreflight';
import type { ConfigManager } from '../configManager';
import { ensureGitExcludeEntries } from '../git/gitExclude';
import {
  createQuickSessionCore,
  type ProvisionedQuickSession,
  type QuickSessionPlan,
  type QuickSessionServices,
} from '../quickSessionCore';
import { validateDesignIdeaLink } from './ideaLinks';
import { resolveIdeaSessionIdentity } from './ideaSession';

export interface DesignSessionServices extends QuickSessionServices {
  configManager: ConfigManager;
  loadIdeaPage?: (ideaId: string) => Promise<string | null>;
}

/** Something that the user can see to. The message is for them, as it stands. */
export class DesignSessionError extends Error {
  override readonly name = 'DesignSessionError';
}

/** Design sessions need tools that only this runtime has, whatever else was asked for. */
const DESIGN_AGENT = {
  substrate: 'sdk',
  agentProvider: 'claude',
  agentRuntime: 'claude-sdk',
  effort: undefined,
  requireSdkSubstrate: true,
} as const satisfies Partial<QuickSessionPlan>;

const stampIdea = statement<[ideaId: string, sessionId: string]>(
  'UPDATE sessions SET design_idea_id = ? WHERE id = ?',
);
const titleOf = statement<[ideaId: string], { title: string }>('SELECT title FROM ideas WHERE id = ?');

/** Makes a session in which an agent designs the idea, and an empty prototype for it to fill. Nobody has written to it yet. */
export async function createDesignSession(
  services: DesignSessionServices,
  ideaId: string,
  plan: QuickSessionPlan,
): Promise<ProvisionedQuickSession> {
  const { databaseService, sessionManager, configManager, logger } = services;
  const { projectId } = plan;
  const db = databaseService.getDb();
  const link = validateDesignIdeaLink(db, ideaId, projectId);
  if (!link.ok) throw new DesignSessionError(link.error);
  const preflight = await runClaudeSdkSessionPreflights(configManager);
  if (!preflight.ok) throw new DesignSessionError(preflight.message);

  const session = await createQuickSessionCore(services, {
    worktreeName: `${resolveIdeaSessionIdentity(db, ideaId).nameHint}-design`,
    displayName: titleOf(db).get(ideaId)?.title,
    ...plan,
    ...DESIGN_AGENT,
  });
  try {
    const { sessionId, runId, worktreePath } = session;
    stampIdea(db).run(ideaId, sessionId);
    sessionManager.refreshSessionFromDatabase(sessionId);
    await ensureGitExcludeEntries(worktreePath, [`${PROTOTYPE_FOLDER}/`], {
      logger,
      label: '[DesignSession]',
    });
    await layOutEarlierPage(services, ideaId, worktreePath);
    await ArtifactRouter.getInstance().apply(projectId, {
      ...{ op: 'create', actor: 'orchestrator', runId, isNew: false },
      atype: 'ui-prototype',
      label: 'Prototype',
    });
    return session;
  } catch (error) {
    await services.discardSession(session.sessionId);
    throw error;
  }
}

/** For the agent to go on from. */
async function layOutEarlierPage(
  { loadIdeaPage }: DesignSessionServices,
  ideaId: string,
  worktreePath: string,
): Promise<void> {
  const page = await loadIdeaPage?.(ideaId);
  if (!page) return;
  // A link of the repository must not lead us out of the worktree.
  const folder = resolveWithinRoot(worktreePath, join(worktreePath, PROTOTYPE_FOLDER), PROTOTYPE_FOLDER);
  mkdirSync(folder, { recursive: true });
  writeOwnFile(join(folder, 'index.html'), page);
}
