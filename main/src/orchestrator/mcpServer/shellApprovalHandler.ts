/**
 * The tool calls of agents whose gate is a process of its own: terminal sessions, and tools that take a gate as an
 * extension. The gate asks over the socket and does what it is told.
 */
import { randomUUID } from 'node:crypto';
import { HALVORAN_MCP_SERVER_NAME } from '../../../../shared/agents/agentToolNames';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { errorMessage } from '../../utils/errorMessage';
import type { ApprovalDecision, ApprovalRouter } from '../approvalRouter';
import { isToolAllowed, loadMergedPermissionRules, type PermissionRuleSet } from '../permissionRules';
import { resolveRunAgentPermissionMode } from '../sessionPermissionMode';
import { resolveCaller } from './callerResolver';
import { CLAUDE_HOOK_CLIENT, type RequestFrame } from './frames';

export interface ShellApprovalDeps {
  db: DatabaseLike;
  approvals: () => Pick<
    ApprovalRouter,
    'requestApproval' | 'abandonPendingForRun' | 'orphanPendingForRun' | 'resumeOrphanedRun'
  >;
  /** Whether the mode "acceptEdits" covers the call. */
  isAcceptEditsAutoApprovable: (toolName: string, input: Record<string, unknown>) => boolean;
  getDefaultAgentPermissionMode: () => unknown;
  /** Lets a sprint see which task its agent hands to whom. */
  observeDispatch: (call: ToolCall) => void;
}

interface ToolCall {
  runId: string;
  toolName: string;
  toolInput: Record<string, unknown>;
}

export interface ShellVerdict {
  permissionDecision: 'allow' | 'deny';
  permissionDecisionReason?: string;
  /** What the tool is to run with instead. */
  updatedInput?: Record<string, unknown>;
}

/** Never fails: what cannot be decided is denied. */
export async function interactiveShellHookHandler(
  deps: ShellApprovalDeps,
  { runId, client, fields }: RequestFrame,
  signal: AbortSignal,
): Promise<ShellVerdict> {
  try {
    const { toolName, toolInput, asked } = fields;
    if (typeof toolName !== 'string' || !isRecord(toolInput))
      throw new Error('The request names no tool call.');
    const call = { runId, toolName, toolInput };
    if (toolName === 'Task' || toolName === 'Agent') observe(deps, call);
    // `asked`: the gate has judged by the same rules already.
    if (isAllowedUnasked(deps, call, asked === true)) return { permissionDecision: 'allow' };
    return writeShellVerdict(await askPerson(deps, call, client, signal), client);
  } catch (error) {
    return { permissionDecision: 'deny', permissionDecisionReason: errorMessage(error) };
  }
}

/** A decision as the gates read it. */
export function writeShellVerdict(decision: ApprovalDecision, client: string): ShellVerdict {
  const { behavior, message, updatedInput } = decision;
  if (behavior === 'deny') {
    return { permissionDecision: 'deny', ...(message && { permissionDecisionReason: message }) };
  }
  if (!updatedInput) return { permissionDecision: 'allow' };
  if (client === CLAUDE_HOOK_CLIENT) return { permissionDecision: 'allow', updatedInput };
  // The other gates can only let the call through as it is, which nobody has allowed.
  const wanted = `The user allows this call with another input. Repeat it with exactly this one: ${JSON.stringify(updatedInput)}`;
  return { permissionDecision: 'deny', permissionDecisionReason: wanted };
}

function observe({ observeDispatch }: ShellApprovalDeps, call: ToolCall): void {
  try {
    observeDispatch(call);
  } catch {
    // A sprint that misses the call shows its task late; the call itself must not suffer.
  }
}

function isAllowedUnasked(deps: ShellApprovalDeps, call: ToolCall, isJudged: boolean): boolean {
  const { runId, toolName, toolInput } = call;
  if (toolName === 'AskUserQuestion') return true; // the terminal asks it by itself
  const rules = rulesFor(deps.db, runId);
  if (toolName.startsWith(`mcp__${HALVORAN_MCP_SERVER_NAME}__`)) {
    // The system's own tools report to the system. Only what a rule forbids or asks about stands above them.
    return isToolAllowed(toolName, toolInput, { ...rules, allow: [toolName] });
  }
  if (isJudged) return false;
  const mode = resolveRunAgentPermissionMode(deps.db, runId, deps.getDefaultAgentPermissionMode);
  if (mode === 'acceptEdits' && deps.isAcceptEditsAutoApprovable(toolName, toolInput)) return true;
  return isToolAllowed(toolName, toolInput, rules);
}

function rulesFor(db: DatabaseLike, runId: string): PermissionRuleSet {
  const worktreePath = resolveCaller(db, runId, '')?.caller.worktreePath;
  return worktreePath ? loadMergedPermissionRules(worktreePath) : { allow: [], deny: [], ask: [] };
}

async function askPerson(
  { approvals }: ShellApprovalDeps,
  { runId, toolName, toolInput }: ToolCall,
  client: string,
  signal: AbortSignal,
): Promise<ApprovalDecision> {
  const router = approvals();
  const source = `socket-${randomUUID()}`; // agents of one run share everything but this
  const hangUp = () => {
    if (client === CLAUDE_HOOK_CLIENT) router.abandonPendingForRun(runId, source);
    // Other gates give up after a while and ask the same again, so the question stays.
    else if (router.orphanPendingForRun(runId, source)) router.resumeOrphanedRun(runId);
  };
  signal.addEventListener('abort', hangUp, { once: true });
  try {
    return await router.requestApproval(runId, toolName, toolInput, () => {}, source);
  } finally {
    signal.removeEventListener('abort', hangUp);
  }
}
