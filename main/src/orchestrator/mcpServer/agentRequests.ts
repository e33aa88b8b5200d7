import { z } from 'zod';
import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { LIST_TOOLS_REQUEST, type RefusedRequest, type RequestFrame, type RequestOutcome } from './frames';
import { interactiveShellHookHandler, type ShellApprovalDeps } from './shellApprovalHandler';
import { callTool, listTools } from './toolCalls';

export interface AgentRequestsDeps extends ShellApprovalDeps {
  /** What agents in terminals tell of themselves. */
  terminals: TerminalListeners;
}

const terminalNoticeSchema = z.object({
  /** The terminal that it is about; a session can have several on one run. */
  panelId: z.string().optional(),
  /** The tool call by which the agent asks. */
  toolUseId: z.string().optional(),
  /** Whether agents work on in the background after the turn. */
  isGoingOn: z.boolean().optional(),
  /** The agent's own id of the conversation. */
  conversationId: z.string().optional(),
  /** Whether the conversation had begun before. */
  isResumed: z.boolean().optional(),
});

export type TerminalNotice = z.infer<typeof terminalNoticeSchema>;

export interface TerminalListeners {
  /** The agent asks the user something in its terminal. */
  onQuestion?: (runId: string, notice: TerminalNotice) => unknown;
  onTurnEnd?: (runId: string, notice: TerminalNotice) => unknown;
  /** The user has turned to another conversation in the terminal. */
  onConversation?: (runId: string, notice: TerminalNotice) => unknown;
}

/** Answers everything that comes in over the agents' socket. */
export function makeAgentRequests(
  deps: AgentRequestsDeps,
): (request: RequestFrame, signal: AbortSignal) => Promise<RequestOutcome> {
  return async (request, signal) => {
    try {
      return { ok: true, data: (await dataFor(deps, request, signal)) ?? null };
    } catch (error) {
      return { ok: false, error: refusalOf(error, request, deps.logger) };
    }
  };
}

function dataFor(deps: AgentRequestsDeps, request: RequestFrame, signal: AbortSignal): unknown {
  const { db, terminals } = deps;
  switch (request.type) {
    case LIST_TOOLS_REQUEST:
      return { tools: listTools(db, request) };
    case 'shell-approval-request':
      return interactiveShellHookHandler(deps, request, signal);
    case 'interactive-question':
      return void terminals.onQuestion?.(request.runId, terminalNoticeSchema.parse(request.fields));
    case 'interactive-turn-end':
      return void terminals.onTurnEnd?.(request.runId, terminalNoticeSchema.parse(request.fields));
    case 'interactive-conversation':
      return void terminals.onConversation?.(request.runId, terminalNoticeSchema.parse(request.fields));
    default:
      return callTool(db, request, signal);
  }
}

/** Errors with a code of ours are answers: the agent can act on them. Everything else is a fault. */
function refusalOf(error: unknown, { type, runId }: RequestFrame, logger: LoggerLike): RefusedRequest {
  const message = errorMessage(error);
  const code = error instanceof Error && 'code' in error ? error.code : undefined;
  if (typeof code === 'string' && /^[a-z_]+$/.test(code)) return { code, message };
  logger.error(`[OrchSocketServer] "${type}" failed`, { runId, error: message });
  return {
    code: 'failed',
    message: `Halvoran could not do this (${message}). Go on without it, and say so.`,
  };
}
