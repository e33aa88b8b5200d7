/**
 * Which tool calls an agent may make. The hook hears of every call before it happens; the callback is asked when
 * the agent's own permission rules want a person. Neither ever fails: trouble is a denial with a reason.
 */
import type { CanUseTool, HookCallback, HookInput, HookJSONOutput } from '@anthropic-ai/claude-agent-sdk';
import { HALVORAN_MCP_TOOL_PREFIX } from '../../../../../shared/agents/agentToolNames';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { ApprovalRouter } from '../../../orchestrator/approvalRouter';
import {
  isAcceptEditsAutoApprovable,
  type PreToolUseHookAnswer,
  routePreToolUseThroughApprovalRouter,
  showDispatchToSprint,
} from '../../../orchestrator/permissionModeMapper';
import { isToolAllowed, type PermissionRuleSet } from '../../../orchestrator/permissionRules';
import { QuestionRouter } from '../../../orchestrator/questionRouter';
import { editsOwnFiles, OWN_FILE_REASON } from '../../../orchestrator/writableFiles';
import { errorMessage } from '../../../utils/errorMessage';
import type { OpenAsks } from './openAsks';

/** Seconds, about 23 days: people answer when they can. From 2,147,483 on the timer would fire at once. */
export const HOOK_TIMEOUT_SECONDS = 2_000_000;

const CALLER = 'ClaudeCodeManager';
const ISOLATION_REASON = 'Global-agent isolation: only the halvoran global-agent tool family is permitted.';

export interface ToolCall {
  toolName: string;
  input: Record<string, unknown>;
  /** The folder in which the agent's shell stands. */
  cwd?: string;
}

/**
 * "question": it asks the user something. "agent": the agent's own mode of the same name decides. "person":
 * somebody has to. "never": nobody may allow it.
 */
export type ToolVerdict = 'allow' | 'question' | 'agent' | 'person' | 'never';

export interface ToolPolicy {
  /** The session's mode at this moment. */
  mode: PermissionMode;
  /** The session has switched asking off altogether. */
  isUngated: boolean;
  rules: PermissionRuleSet;
  worktreePath: string | undefined;
}

type PreToolUseInput = Extract<HookInput, { hook_event_name: 'PreToolUse' }>;

export function judgeToolCall(
  { toolName, input, cwd }: ToolCall,
  { mode, isUngated, rules, worktreePath }: ToolPolicy,
): ToolVerdict {
  const workplace = worktreePath === undefined ? undefined : { worktreePath, cwd };
  if (toolName === 'AskUserQuestion') return 'question';
  if (editsOwnFiles(toolName, input, workplace)) return 'never';
  if (isUngated || isOwnTool(toolName, input, rules)) return 'allow';
  if (mode === 'auto' || mode === 'dontAsk') return 'agent';
  if (mode === 'acceptEdits' && isAcceptEditsAutoApprovable(toolName, input, workplace)) return 'allow';
  return isToolAllowed(toolName, input, rules, workplace) ? 'allow' : 'person';
}

/** The system's own tools report to the system; only a rule of the user's stands above them. */
function isOwnTool(toolName: string, input: Record<string, unknown>, rules: PermissionRuleSet): boolean {
  if (!toolName.startsWith(HALVORAN_MCP_TOOL_PREFIX)) return false;
  return isToolAllowed(toolName, input, { ...rules, allow: [toolName] });
}

export interface GateOptions {
  /** The run under which people are asked. */
  gateId: string;
  /** Names the asking process among those of its run. */
  source: string;
  /** Asked for each call. */
  policy: () => ToolPolicy;
  asks: OpenAsks;
  /** Gives the agent process the mode that is to decide, when it was started with another. */
  adoptMode?: (mode: PermissionMode) => Promise<void>;
  logger?: LoggerLike;
}

/** The hook of every agent but the isolated ones. */
export function makeAutoModePreToolUseHook(gate: GateOptions): HookCallback {
  return preToolUse(async (input, call, signal) => {
    const policy = gate.policy();
    const verdict = judgeToolCall(call, policy);
    // Whoever asks a person reports the call too.
    if (verdict !== 'person')
      showDispatchToSprint({ runId: gate.gateId, toolName: call.toolName, toolInput: call.input });
    if (verdict !== 'agent') return carryOut(verdict, gate, input, call, signal);
    await gate.adoptMode?.(policy.mode);
    return {};
  });
}

/** The routing alone, which leaves nothing to the agent's own mode. */
export function makePreToolUseHook(gate: GateOptions): HookCallback {
  return preToolUse(async (input, call, signal) => {
    const policy = gate.policy();
    const mode = policy.mode === 'acceptEdits' ? policy.mode : 'default';
    const verdict = judgeToolCall(call, { ...policy, mode });
    return carryOut(verdict, gate, input, call, signal);
  });
}

/** For an agent that may use the system's own tools and nothing else, whatever any setting says. */
export function makeIsolationPreToolUseHook(): HookCallback {
  return preToolUse(async (_input, { toolName }) =>
    toolName.startsWith(HALVORAN_MCP_TOOL_PREFIX) ? answer('allow') : answer('deny', ISOLATION_REASON),
  );
}

export function makeCanUseTool(gate: GateOptions): CanUseTool {
  return async (toolName, input, { signal }) => {
    const { isUngated, rules } = gate.policy();
    if (isUngated || isToolAllowed(toolName, input, rules)) return { behavior: 'allow', updatedInput: input };
    try {
      const { behavior, message, updatedInput } = await gate.asks.wait(signal, async () =>
        ApprovalRouter.getInstance().requestApproval(gate.gateId, toolName, input, () => {}, gate.source),
      );
      return behavior === 'allow'
        ? { behavior, updatedInput: updatedInput ?? input }
        : { behavior: 'deny', message: message ?? 'Denied by reviewer' };
    } catch (error) {
      return { behavior: 'deny', message: errorMessage(error) };
    }
  };
}

async function carryOut(
  verdict: ToolVerdict,
  gate: GateOptions,
  input: PreToolUseInput,
  call: ToolCall,
  signal: AbortSignal,
): Promise<PreToolUseHookAnswer> {
  const { gateId, source, logger } = gate;
  switch (verdict) {
    case 'question':
      return askQuestion(gate, input.tool_use_id, call.input, signal);
    case 'person':
      return gate.asks.wait(signal, () =>
        routePreToolUseThroughApprovalRouter(
          input,
          gateId,
          CALLER,
          logger,
          source,
          () => judgeToolCall(call, gate.policy()) === 'allow',
        ),
      );
    case 'never':
      return answer('deny', OWN_FILE_REASON);
    default:
      return answer('allow');
  }
}

async function askQuestion(
  { gateId, source, asks, logger }: GateOptions,
  toolUseId: string,
  input: Record<string, unknown>,
  signal: AbortSignal,
): Promise<PreToolUseHookAnswer> {
  const questions = Array.isArray(input['questions']) ? input['questions'] : [];
  try {
    const { answers, annotations } = await asks.wait(signal, async () =>
      QuestionRouter.getInstance().requestQuestion(gateId, toolUseId, questions, () => {}, source),
    );
    const updatedInput = { ...input, answers, ...(annotations ? { annotations } : {}) };
    return answer('allow', undefined, updatedInput);
  } catch (error) {
    logger?.error(`[${CALLER}] the question of run ${gateId} could not be asked: ${errorMessage(error)}`);
    return answer('deny', `Internal question-router error: ${errorMessage(error)}`);
  }
}

function preToolUse(
  decide: (input: PreToolUseInput, call: ToolCall, signal: AbortSignal) => Promise<HookJSONOutput>,
): HookCallback {
  return async (input, _toolUseId, { signal }) => {
    if (input.hook_event_name !== 'PreToolUse') return {};
    const { tool_name: toolName, tool_input, cwd } = input;
    try {
      return await decide(input, { toolName, input: isRecord(tool_input) ? tool_input : {}, cwd }, signal);
    } catch (error) {
      return answer('deny', `Internal permission error: ${errorMessage(error)}`);
    }
  };
}

function answer(
  permissionDecision: 'allow' | 'deny',
  permissionDecisionReason?: string,
  updatedInput?: Record<string, unknown>,
): PreToolUseHookAnswer {
  return {
    hookSpecificOutput: {
      hookEventName: 'PreToolUse',
      permissionDecision,
      ...(permissionDecisionReason === undefined ? {} : { permissionDecisionReason }),
      ...(updatedInput ? { updatedInput } : {}),
    },
  };
}
