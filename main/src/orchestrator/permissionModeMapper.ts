/** From an agent's tool call to the answer of the hook that runs before it. */
import type { PermissionMode } from '../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../shared/types/seams';
import { errorMessage } from '../utils/errorMessage';
import { type ApprovalDecision, ApprovalRouter } from './approvalRouter';
import { isSafeReadOnlyToolCall } from './inbox/readOnlyCommands';
import { makeLoggerLike } from './loggerLike';
import { SprintLaneStore } from './sprintLaneStore';
import { editedFile, editsOwnFiles, mayWriteUnasked, OWN_FILE_REASON, type Workplace } from './writableFiles';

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

/**
 * What the mode "acceptEdits" lets through, in every lane: edits in the session's worktree, and what provably only
 * reads. Our "allow" also overrules the agent's own care for files elsewhere.
 */
export function isAcceptEditsAutoApprovable(
  toolName: string,
  toolInput: unknown,
  workplace: Workplace | undefined,
): boolean {
  if (!ACCEPT_EDITS_AUTO_APPROVE_TOOLS.includes(toolName)) return isSafeReadOnlyToolCall(toolName, toolInput);
  const file = editedFile(toolName, toolInput);
  return file !== undefined && workplace !== undefined && mayWriteUnasked(file, workplace);
}

export function buildPreToolUseHook(
  mode: PermissionMode,
  runId: string,
  workplace?: Workplace,
): PreToolUseHook {
  const acceptsEdits = mode === 'acceptEdits' || mode === 'auto';
  return async (input) => {
    const { tool_name: toolName, tool_input: toolInput } = input;
    if (editsOwnFiles(toolName, toolInput, workplace))
      return answer({ behavior: 'deny', message: OWN_FILE_REASON });
    const isAllowed =
      mode === 'dontAsk' || (acceptsEdits && isAcceptEditsAutoApprovable(toolName, toolInput, workplace));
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
  mayPass?: () => boolean,
): Promise<PreToolUseHookAnswer> {
  const toolInput = (tool_input ?? {}) as Record<string, unknown>;
  showDispatchToSprint({ runId, toolName, toolInput });
  try {
    const approvals = ApprovalRouter.getInstance();
    return answer(await approvals.requestApproval(runId, toolName, toolInput, () => {}, source, mayPass));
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

/** Without a reason, agents are told of an error in a hook. */
const NO_REASON_GIVEN = 'The user has refused this call.';

function answer({ behavior, message, updatedInput }: ApprovalDecision): PreToolUseHookAnswer {
  const hookEventName = 'PreToolUse';
  return {
    hookSpecificOutput:
      behavior === 'allow'
        ? { hookEventName, permissionDecision: 'allow', ...(updatedInput && { updatedInput }) }
        : {
            hookEventName,
            permissionDecision: 'deny',
            permissionDecisionReason: message || NO_REASON_GIVEN,
          },
  };
}
