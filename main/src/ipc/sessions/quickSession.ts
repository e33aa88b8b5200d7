/*
 * Creates a session from a single request of the page and, when its agent lives in a terminal,
 * opens the chat with it. The checked request becomes a plan, the plan becomes a session, either a
 * plain one or the design session of an idea, and the stored session then decides whether a chat
 * tab is made. The answer carries what creation returned, with the id of that tab if there is one.
 * A failed check or a DesignSessionError is answered as a refusal with its own text.
 */
import { z } from 'zod';
import { AGENT_PROVIDERS, runtimesWithCapability } from '../../../../shared/agents';
import { CLI_SUBSTRATES } from '../../../../shared/types/executionModel';
import { PERMISSION_MODES } from '../../../../shared/types/permissionMode';
import type { QuickSession, QuickSessionRequest } from '../../../../shared/types/quickSession';
import type { RequestEnvelope } from '../../../../shared/types/requestEnvelope';
import { QUICK_SESSION_WORKTREE_MODES } from '../../../../shared/types/worktreeMode';
import type { ConfigManager } from '../../services/configManager';
import { isPtyLane, resolvePanelLane } from '../../services/panelLanes';
import type { PanelManager } from '../../services/panelManager';
import {
  createQuickSessionCore,
  type QuickSessionPlan,
  type QuickSessionServices,
} from '../../services/quickSessionCore';
import { createDesignSession, DesignSessionError } from '../../services/sessions/designSession';
import type { Messaging } from '../../shell';
import type { Chats } from '../chat';
import { answeringWithReason, answerRequests, refuse } from '../requests';
import { validateInput } from '../validateInput';

export interface QuickSessionDeps extends QuickSessionServices {
  chats: Pick<Chats, 'open'>;
  configManager: ConfigManager;
  panelManager: PanelManager;
}

/**
 * Serves as the key of the handler and as the prefix of the errors that validateInput writes.
 */
const CHANNEL = 'sessions:create-quick';

/** What only chooses among settings is passed over when it means nothing. */
const quickSessionRequest: z.ZodType<QuickSessionRequest> = z.object({
  projectId: z.number(),
  branchName: z.string().optional(),
  baseBranch: z.string().optional(),
  worktreeMode: z.enum(QUICK_SESSION_WORKTREE_MODES).optional().catch(undefined),
  agentProvider: z.enum(AGENT_PROVIDERS).optional(),
  agentRuntime: z.enum([...runtimesWithCapability('selectableInPickers'), 'omp-fleet']).optional(),
  substrate: z.enum(CLI_SUBSTRATES).optional().catch(undefined),
  agentModel: z.string().optional(),
  agentPermissionMode: z.enum(PERMISSION_MODES).optional(),
  claudeConfig: z
    .object({
      model: z.string().optional(),
      fastMode: z.boolean().optional(),
      reasoningEffort: z.string().optional(),
    })
    .optional(),
  effort: z.literal('ultracode').optional().catch(undefined),
  designIdeaId: z.string().min(1).optional(),
});

export function registerQuickSessionHandlers(
  messaging: Pick<Messaging, 'handle'>,
  deps: QuickSessionDeps,
): void {
  answerRequests(messaging, {
    [CHANNEL]: (given) =>
      answeringWithReason(deps.logger, 'Failed to create the session', async () => {
        const request = validateInput(quickSessionRequest, given, CHANNEL);
        if (!request.ok) return refuse(request.error);
        try {
          // Without this await the promise would leave the try before it settles, and a
          // DesignSessionError would pass the catch by.
          return await openQuickSession(deps, request.value);
        } catch (error) {
          if (error instanceof DesignSessionError) return refuse(error.message); // nothing has failed
          throw error;
        }
      }),
  });
}

/**
 * The order matters: openTerminal looks the session up by its id, so the row must exist first. An
 * error in openTerminal fails the whole request although the session has been created by then.
 */
async function openQuickSession(
  deps: QuickSessionDeps,
  request: QuickSessionRequest,
): Promise<RequestEnvelope<QuickSession>> {
  const { designIdeaId, claudeConfig } = request;
  const plan = planOf(request, deps.configManager);
  const session = designIdeaId
    ? await createDesignSession(deps, designIdeaId, plan)
    : await createQuickSessionCore(deps, plan);
  const claudePanelId = await openTerminal(deps, session.sessionId, claudeConfig);
  // Without a terminal the key claudePanelId is absent from the answer, not present with the value
  // undefined.
  return { success: true, data: { ...session, ...(claudePanelId && { claudePanelId }) } };
}

/**
 * Translates the request into the words of the core. The idea and the chat's settings are taken
 * out by name only to keep them out of the rest, which goes into the plan unchanged. For example,
 * { projectId: 7, branchName: 'tea', worktreeMode: 'in-place' } becomes { projectId: 7,
 * worktreeName: 'tea', inPlace: true }.
 */
function planOf(request: QuickSessionRequest, configManager: ConfigManager): QuickSessionPlan {
  const {
    branchName,
    worktreeMode,
    effort,
    designIdeaId: _asked,
    claudeConfig: _ofItsChat,
    ...wishes
  } = request;
  // The configured mode also steps in for a mode that made no sense, since the schema has turned
  // that into undefined.
  const place = worktreeMode ?? configManager.getQuickSessionWorktreeMode();
  // Later spreads win, so the agent for ultracode must come after the wishes: it replaces a
  // substrate, provider or runtime that was asked for. An empty branch name is left out, as if
  // none had been given.
  return {
    ...wishes,
    ...(branchName && { worktreeName: branchName }),
    inPlace: place === 'in-place',
    ...(effort && { ...ULTRACODE_AGENT, effort }),
  };
}

/**
 * The three fields belong together and are replaced as one, so that no part of another agent's
 * choice stays beside them.
 */
const ULTRACODE_AGENT = {
  substrate: 'interactive',
  agentProvider: 'claude',
  agentRuntime: 'claude-interactive',
} as const satisfies Partial<QuickSessionPlan>;

/** A session in a terminal begins with its chat, whose agent is there when the user first looks. */
async function openTerminal(
  { databaseService, configManager, panelManager, chats }: QuickSessionDeps,
  sessionId: string,
  claudeConfig: QuickSessionRequest['claudeConfig'],
): Promise<string | undefined> {
  // Read from the stored session and not from the request, which may name no substrate or runtime
  // at all.
  const lane = resolvePanelLane(databaseService.getSession(sessionId));
  if (!isPtyLane(lane) || configManager.isDemoMode()) return undefined;
  const panel = await panelManager.createPanel({ sessionId, type: 'claude', title: 'Chat' });
  // Stored before the chat opens, so that the settings are in place by the time its agent starts.
  if (claudeConfig) {
    databaseService.updatePanelSettings(panel.id, claudeConfig);
  }
  await chats.open(panel);
  return panel.id;
}
