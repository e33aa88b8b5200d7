/*
 * Leads from an idea to its one live session, which is returned with its run id and the id of its
 * Claude panel. openIdeaSession judges the link first, then looks for a live home, makes one only
 * where none is found, and sees to the panel last. Making one means a preflight, a name, the
 * session itself and then the stamp in home_idea_id. Two visits at once can both find no home, so
 * the constraint behind that stamp decides which session stays. What the user can see to is thrown
 * as OpenIdeaSessionError, and other errors pass through as they are.
 */
import type { IdeaSession, OpenIdeaSessionRequest } from '../../../../shared/types/ideaSession';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { runClaudeSdkSessionPreflights } from '../claudeSdkPreflight';
import type { ConfigManager } from '../configManager';
import type { PanelManager } from '../panelManager';
import type { ClaudePanelManager } from '../panels/claude';
import { createQuickSessionCore, type QuickSessionServices } from '../quickSessionCore';
import { validateIdeaSessionLink } from './ideaLinks';

export interface IdeaSessionDeps extends QuickSessionServices {
  configManager: ConfigManager;
  panelManager: Pick<PanelManager, 'getPanelsForSession' | 'createPanel'>;
  /**
   * Asked only once a new panel has been made, and it may still answer undefined then, which
   * ensureRegisteredClaudePanel turns into an error.
   */
  getClaudePanelRegistrar: () => Pick<ClaudePanelManager, 'registerPanel'> | undefined;
}

/** Something that the user can see to. The message is for them, as it stands. */
export class OpenIdeaSessionError extends Error {
  override readonly name = 'OpenIdeaSessionError';
}

export type LiveHomeSession = Omit<IdeaSession, 'claudePanelId'>;

/** Leads to the idea's one session, and makes it on the first visit. No agent starts before the user says something. */
export async function openIdeaSession(
  deps: IdeaSessionDeps,
  { projectId, ideaId }: OpenIdeaSessionRequest,
): Promise<IdeaSession> {
  const db = deps.databaseService.getDb();
  // Judged on every visit and before the lookup, so an idea that was archived after its home was
  // made is refused although the session still lives.
  const link = validateIdeaSessionLink(db, ideaId, projectId);
  if (!link.ok) throw new OpenIdeaSessionError(link.error);
  const home = findLiveHomeSession(db, ideaId) ?? (await createHome(deps, projectId, ideaId));
  // Runs for a home that was found as well as for a new one, because the chat may have been closed
  // since the last visit.
  return { ...home, claudePanelId: await ensureRegisteredClaudePanel(deps, home.sessionId) };
}

// In the words of the index on this column, which serves it only so.
const selectHome = statement<[ideaId: string], LiveHomeSession>(`
  SELECT id AS sessionId, COALESCE(chat_run_id, run_id) AS chatRunId FROM sessions
  WHERE home_idea_id = ? AND (archived = 0 OR archived IS NULL) LIMIT 1`);

/**
 * An archived session is no match. The null then makes openIdeaSession create a new home.
 */
export function findLiveHomeSession(db: DatabaseLike, ideaId: string): LiveHomeSession | null {
  return selectHome(db).get(ideaId) ?? null;
}

/**
 * The idea comes first and the session second, as the placeholders stand. Both are strings, so the
 * compiler would not notice a swap.
 */
const stampHome = statement<[ideaId: string, sessionId: string]>(
  'UPDATE sessions SET home_idea_id = ? WHERE id = ?',
);

async function createHome(
  deps: IdeaSessionDeps,
  projectId: number,
  ideaId: string,
): Promise<LiveHomeSession> {
  // Comes before anything is created, so that a refusal leaves no session behind to discard.
  await requireClaude(deps.configManager);
  const db = deps.databaseService.getDb();
  const { nameHint, displayName } = resolveIdeaSessionIdentity(db, ideaId);
  const { sessionId, runId } = await createQuickSessionCore(deps, {
    projectId,
    worktreeName: nameHint,
    displayName,
    agentProvider: 'claude',
    agentRuntime: 'claude-sdk',
    substrate: 'sdk',
    requireSdkSubstrate: true,
  });
  try {
    stampHome(db).run(ideaId, sessionId);
  } catch (error) {
    // Without the stamp nobody would find this session as the idea's home, so it goes whether the
    // race was lost or something else failed.
    await deps.discardSession(sessionId);
    // Somebody else opened the idea at the same moment, and was faster.
    const winner = isUniqueConstraintViolation(error) && findLiveHomeSession(db, ideaId);
    // A constraint error alone does not prove a lost race. Only a live home that can be handed
    // back does, and otherwise the caller gets the first error.
    if (winner) return winner;
    throw error;
  }
  // The stamp went straight into the table, past the session manager, which therefore has to read
  // the row again.
  deps.sessionManager.refreshSessionFromDatabase(sessionId);
  return { sessionId, chatRunId: runId };
}

async function requireClaude(settings: ConfigManager): Promise<void> {
  const preflight = await runClaudeSdkSessionPreflights(settings);
  if (preflight.ok) return;
  const isOff = preflight.reason === 'provider_disabled'; // its own message is made for programs
  const advice = isOff ? 'Switch it on under Settings → Integrations to continue.' : preflight.message;
  throw new OpenIdeaSessionError(`Idea sessions require Claude. ${advice}`);
}

/**
 * Object() turns null and undefined into an empty object, so that anything thrown can be taken
 * apart here. Every code that begins with SQLITE_CONSTRAINT counts, and the message is the second
 * way to tell.
 */
export function isUniqueConstraintViolation(error: unknown): boolean {
  const { code, message } = Object(error) as { code?: unknown; message?: unknown };
  return (
    (typeof code === 'string' && code.startsWith('SQLITE_CONSTRAINT')) ||
    (typeof message === 'string' && /unique constraint failed/i.test(message))
  );
}

const LONGEST_NAME = 32;
const LONGEST_LABEL = 40;

const selectTitle = statement<[ideaId: string], { ref: string; title: string }>(
  'SELECT ref, title FROM ideas WHERE id = ?',
);

/** What the worktree and the session are called. */
export function resolveIdeaSessionIdentity(
  db: DatabaseLike,
  ideaId: string,
): { nameHint: string; displayName: string } {
  // An idea that is gone yields two empty strings, which end as "idea-session" and "idea" below.
  const { ref, title } = selectTitle(db).get(ideaId) ?? { ref: '', title: '' };
  const name = ref || title.trim();
  // Only a title is shortened, a ref never is. A title of 50 characters keeps its first 39 and
  // gets the ellipsis, which makes 40.
  const label = ref || name.length <= LONGEST_LABEL ? name : `${name.slice(0, LONGEST_LABEL - 1)}…`;
  return {
    nameHint: slugify(name) || 'idea-session',
    displayName: label ? `${label} · idea` : 'idea',
  };
}

/**
 * Each run of other characters becomes a single hyphen, so taking one off either end is enough:
 * "Hello, World!" gives "hello-world-" and then "hello-world". A text without any a-z or digit
 * comes out empty, and the caller puts its own name there.
 */
function slugify(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, LONGEST_NAME);
}

/** The session's chat. People close chats, and a home without one would be of no use. */
export async function ensureRegisteredClaudePanel(
  { panelManager, getClaudePanelRegistrar }: IdeaSessionDeps,
  sessionId: string,
): Promise<string> {
  const chat = panelManager.getPanelsForSession(sessionId).find(({ type }) => type === 'claude');
  if (chat) return chat.id;
  const panel = await panelManager.createPanel({ sessionId, type: 'claude', title: 'Chat' });
  const registrar = getClaudePanelRegistrar();
  if (!registrar) throw new Error('the Claude panel manager is not available yet');
  registrar.registerPanel(panel.id, panel.sessionId, panel.state.customState);
  return panel.id;
}
