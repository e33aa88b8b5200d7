/** From an agent's tool call to the answer of the hook that runs before it. */
import type { PermissionMode } from '../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../shared/types/seams';
import { errorMessage } from '../utils/errorMessage';
import { type ApprovalDecision, ApprovalRouter } from './approvalRouter';
import { isSafeReadOnlyToolCall } from './inbox/readOnlyCommands';
import { makeLoggerLike } from './loggerLike';
import { SprintLaneStore } from './sprintLaneStore';

export interface PreToolUseHookAnswer {
  hookSpecificOutput: {
    hookEventName: 'PreToolUse';
    permissionDecision: 'allow' | 'deny';
    permissionDecisionReason?: string;
    /** The tool runs with this instead of what the agent wanted. */
    updatedInput?: Record<string, unknown>;
  };
}

/** What the hook reads of its input. The mode in there is the agent's own, not the session's. */
export interface PreToolUseCall {
  tool_name: string;
  tool_input: unknown;
}

export type PreToolUseHook = (
  input: PreToolUseCall,
  toolUseId?: string,
  context?: unknown,
) => Promise<PreToolUseHookAnswer>;

export const ACCEPT_EDITS_AUTO_APPROVE_TOOLS: readonly string[] = ['Edit', 'Write', 'MultiEdit'];

/** What the mode "acceptEdits" lets through, in every lane: edits, and what provably only reads. */
export function isAcceptEditsAutoApprovable(toolName: string, toolInput: unknown): boolean {
  return ACCEPT_EDITS_AUTO_APPROVE_TOOLS.includes(toolName) || isSafeReadOnlyToolCall(toolName, toolInput);
}

export function buildPreToolUseHook(mode: PermissionMode, runId: string): PreToolUseHook {
  const acceptsEdits = mode === 'acceptEdits' || mode === 'auto';
  return async (input) => {
    const isAllowed =
      mode === 'dontAsk' || (acceptsEdits && isAcceptEditsAutoApprovable(input.tool_name, input.tool_input));
    if (isAllowed) return answer({ behavior: 'allow' });
    return routePreToolUseThroughApprovalRouter(input, runId, 'PermissionModeMapper');
  };
}

/**
 * Asks a person. Never fails: where nobody can be asked, the call is denied. `source` names the agent, so that its
 * end settles only what it asked.
 */
export async function routePreToolUseThroughApprovalRouter(
  { tool_name: toolName, tool_input }: PreToolUseCall,
  runId: string,
  callerLabel: string,
  logger: LoggerLike = makeLoggerLike(),
  source?: string,
): Promise<PreToolUseHookAnswer> {
  const toolInput = (tool_input ?? {}) as Record<string, unknown>;
  showDispatchToSprint({ runId, toolName, toolInput });
  try {
    const approvals = ApprovalRouter.getInstance();
    return answer(await approvals.requestApproval(runId, toolName, toolInput, () => {}, source));
  } catch (error) {
    logger.error(`[${callerLabel}] The approval router failed: ${errorMessage(error)}`);
    return answer({ behavior: 'deny', message: 'Internal approval-router error' });
  }
}

/** Moves the lane of a task that an agent hands over. It only watches, and the call must not suffer from it. */
export function showDispatchToSprint(call: {
  runId: string;
  toolName: string;
  toolInput: Record<string, unknown>;
}): void {
  try {
    SprintLaneStore.getInstance().deriveLaneFromTaskDispatch(call);
  } catch {
    // A sprint that misses the call shows its task late, and there may be none.
  }
}

function answer({ behavior, message, updatedInput }: ApprovalDecision): PreToolUseHookAnswer {
  const hookEventName = 'PreToolUse';
  return {
    hookSpecificOutput:
      behavior === 'allow'
        ? { hookEventName, permissionDecision: 'allow', ...(updatedInput && { updatedInput }) }
        : {
            hookEventName,
            permissionDecision: 'deny',
            ...(message && { permissionDecisionReason: message }),
          },
  };
}
