/**
 * The tool calls of agents whose gate is a process of its own: terminal sessions, and agents that take a gate as an
 * extension. The gate asks over the socket and does what it is told.
 */
import { randomUUID } from 'node:crypto';
import { HALVORAN_MCP_TOOL_PREFIX } from '../../../../shared/agents/agentToolNames';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { errorMessage } from '../../utils/errorMessage';
import { ApprovalRouter } from '../approvalRouter';
import { sourceOfAsk } from '../inbox/askers';
import {
  isAcceptEditsAutoApprovable,
  type PreToolUseHookAnswer,
  routePreToolUseThroughApprovalRouter,
  showDispatchToSprint,
} from '../permissionModeMapper';
import { isToolAllowed, loadMergedPermissionRules, type PermissionRuleSet } from '../permissionRules';
import { resolveRunAgentPermissionMode } from '../sessions/sessionPermissionMode';
import { editsOwnFiles, OWN_FILE_REASON, type Workplace } from '../writableFiles';
import { resolveCaller } from './callerResolver';
import { CLAUDE_HOOK_CLIENT, type RequestFrame } from './frames';

export interface ShellApprovalDeps {
  db: DatabaseLike;
  logger: LoggerLike;
  getDefaultAgentPermissionMode: () => unknown;
}

interface ToolCall {
  runId: string;
  spawnKey: string;
  toolName: string;
  toolInput: Record<string, unknown>;
  workplace: Workplace | undefined;
}

export interface ShellVerdict {
  permissionDecision: 'allow' | 'deny';
  permissionDecisionReason?: string;
  /** What the tool is to run with instead. */
  updatedInput?: Record<string, unknown>;
}

/** Never fails: what cannot be decided is denied. Null leaves the decision to the agent. */
export async function interactiveShellHookHandler(
  deps: ShellApprovalDeps,
  { runId, client, spawnKey, fields }: RequestFrame,
  signal: AbortSignal,
): Promise<ShellVerdict | null> {
  try {
    const { toolName, toolInput, asked, cwd, ownFilesOnly } = fields;
    if (typeof toolName !== 'string' || !isRecord(toolInput))
      throw new Error('The request names no tool call.');
    const worktreePath = resolveCaller(deps.db, runId, '')?.caller.worktreePath;
    const workplace = worktreePath
      ? { worktreePath, cwd: typeof cwd === 'string' ? cwd : undefined }
      : undefined;
    const call = { runId, spawnKey, toolName, toolInput, workplace };
    if (editsOwnFiles(toolName, toolInput, workplace)) throw new Error(OWN_FILE_REASON);
    if (ownFilesOnly === true) return null;
    // `asked`: the gate has judged by the same rules already.
    if (!isAllowedUnasked(deps, call, asked === true)) return await askPerson(deps, call, client, signal);
    showDispatchToSprint(call);
    return { permissionDecision: 'allow' };
  } catch (error) {
    return { permissionDecision: 'deny', permissionDecisionReason: errorMessage(error) };
  }
}

function isAllowedUnasked(deps: ShellApprovalDeps, call: ToolCall, isJudged: boolean): boolean {
  const { runId, toolName, toolInput, workplace } = call;
  if (toolName === 'AskUserQuestion') return true; // the terminal asks it by itself
  const rules: PermissionRuleSet = workplace
    ? loadMergedPermissionRules(workplace.worktreePath)
    : { allow: [], deny: [], ask: [] };
  if (toolName.startsWith(HALVORAN_MCP_TOOL_PREFIX)) {
    // The system's own tools report to the system. Only what a rule forbids or asks about stands above them.
    return isToolAllowed(toolName, toolInput, { ...rules, allow: [toolName] });
  }
  if (isJudged) return false;
  const mode = resolveRunAgentPermissionMode(deps.db, runId, deps.getDefaultAgentPermissionMode);
  if (mode === 'acceptEdits' && isAcceptEditsAutoApprovable(toolName, toolInput, workplace)) return true;
  return isToolAllowed(toolName, toolInput, rules, workplace);
}

async function askPerson(
  { logger }: ShellApprovalDeps,
  { runId, spawnKey, toolName, toolInput }: ToolCall,
  client: string,
  signal: AbortSignal,
): Promise<ShellVerdict> {
  const source = sourceOfAsk(spawnKey, randomUUID()); // only this call is taken back by its end
  const hangUp = () => {
    const router = ApprovalRouter.getInstance();
    if (client === CLAUDE_HOOK_CLIENT) router.abandonPendingForRun(runId, source);
    // Other gates give up after a while and ask the same again, so the question stays.
    else if (router.orphanPendingForRun(runId, source)) router.resumeOrphanedRun(runId);
  };
  signal.addEventListener('abort', hangUp, { once: true });
  try {
    const call = { tool_name: toolName, tool_input: toolInput };
    const answer = await routePreToolUseThroughApprovalRouter(
      call,
      runId,
      'OrchSocketServer',
      logger,
      source,
    );
    return writeShellVerdict(answer, client);
  } finally {
    signal.removeEventListener('abort', hangUp);
  }
}

/** The answer as the gate reads it. */
export function writeShellVerdict(
  { hookSpecificOutput }: PreToolUseHookAnswer,
  client: string,
): ShellVerdict {
  const { hookEventName: _, ...verdict } = hookSpecificOutput;
  if (!verdict.updatedInput || client === CLAUDE_HOOK_CLIENT) return verdict;
  // The other gates can only let the call through as it is, and that nobody has allowed.
  const input = JSON.stringify(verdict.updatedInput);
  const permissionDecisionReason = `The user allows this call with another input. Repeat it with exactly this one: ${input}`;
  return { permissionDecision: 'deny', permissionDecisionReason };
}
