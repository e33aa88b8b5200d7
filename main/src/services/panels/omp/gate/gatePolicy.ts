import { existsSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import type { PermissionMode } from '../../../../../../shared/types/permissionMode';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import { isLocalOnlyGitWriteCommand } from '../../../../orchestrator/inbox/localGitCommands';
import { isSafeReadOnlyBashCommand } from '../../../../orchestrator/inbox/readOnlyCommands';
import { isToolAllowed, type PermissionRuleSet } from '../../../../orchestrator/permissionRules';
import {
  editsOwnFiles,
  mayWriteUnasked,
  OWN_FILE_REASON,
  type Workplace,
} from '../../../../orchestrator/writableFiles';
import { isWithin } from '../../../../utils/isWithin';
import { followLinks } from '../../../../utils/resolveWithinRoot';
import { editedFiles, hasUriSchemeTarget, type ToolCall } from './editedFiles';

export const OMP_BASH_TOOL_NAME = 'bash';
/** Starts sub-agents. They pass the same gate. */
export const OMP_TASK_TOOL_NAME = 'task';
/** Messages among the agents of a session, and long-running processes. */
export const OMP_HUB_TOOL_NAME = 'hub';

/** What the program tells the gate of an agent that it starts. */
export interface OmpGateConfig {
  permissionMode: PermissionMode;
  /** Blocked in every mode. */
  disallowedTools: string[];
  denyTaskTool: boolean;
  /** The system's own tools, by the names that the agent gives them. */
  halvoranMcpToolNames: string[];
  /** They only read. */
  autoAllowTools: string[];
  editTools: string[];
  /** The user's own rules. */
  rules: PermissionRuleSet;
  /** The program's data folder, in which no agent edits anything. */
  dataFolder?: string;
  /** How long a person may take. */
  humanDecisionBudgetMs?: number;
}

/** For a gate that was told nothing it can read. */
export const MOST_RESTRICTIVE_GATE_CONFIG: OmpGateConfig = {
  permissionMode: 'default',
  disallowedTools: [],
  denyTaskTool: true,
  halvoranMcpToolNames: [],
  autoAllowTools: [],
  editTools: [],
  rules: { allow: [], deny: [], ask: [] },
};

export interface GatePlace {
  /** The session's worktree, in which the agent was started. */
  worktreePath: string;
  /** Whether a commit runs programs that the agent may have written. */
  runsOwnPrograms: boolean;
}

export type GateDecision =
  | { kind: 'allow'; rule: AllowingRule }
  /** A person decides. */
  | { kind: 'ask' }
  | { kind: 'block'; reason: string };

type AllowingRule =
  | 'halvoran-mcp'
  | 'question'
  | 'dont-ask'
  | 'auto-allow-tool'
  | 'coordination'
  | 'edit-tool'
  | 'safe-bash'
  | 'allow-rule'
  | 'auto-mode';

const ASK: GateDecision = { kind: 'ask' };
const allow = (rule: AllowingRule): GateDecision => ({ kind: 'allow', rule });
const block = (reason: string): GateDecision => ({ kind: 'block', reason });

/** The first line that says something about the call decides. What nobody can read is asked about. */
export function decideToolCall(call: ToolCall, config: OmpGateConfig, place: GatePlace): GateDecision {
  const { toolName, input } = call;
  const { permissionMode: mode, autoAllowTools, editTools } = config;
  if (isDisallowed(toolName, config))
    return block(`${toolName} is among the disallowedTools of this session.`);
  if (toolName === OMP_TASK_TOOL_NAME && config.denyTaskTool) {
    return block('This session starts no subagent, since nothing could hold it to what the session may do.');
  }
  const files = editTools.includes(toolName) ? editedFiles(call) : undefined;
  if (files?.some((file) => editsOwnFiles('Write', { file_path: file }, place)))
    return block(OWN_FILE_REASON);
  if (isHalvoranMcpTool(toolName, config)) return allow('halvoran-mcp');
  if (toolName === 'ask') return allow('question'); // it only opens one
  if (mode === 'dontAsk') return allow('dont-ask');

  if (hasUriSchemeTarget(call)) return ASK;
  if (autoAllowTools.includes(toolName)) return allow('auto-allow-tool');
  if (toolName === OMP_HUB_TOOL_NAME && isCoordinationHubCall(input)) return allow('coordination');
  if (mode === 'default') return ASK;

  const workplace = workplaceOf(call, place.worktreePath);
  if (!workplace) return ASK;
  if (files?.every((file) => mayWriteUnasked(file, workplace))) return allow('edit-tool');
  if (toolName === OMP_BASH_TOOL_NAME) {
    const command = String(input['command']);
    const isOwnGitWrite = !place.runsOwnPrograms && isLocalOnlyGitWriteCommand(command);
    const isSafe = isOwnGitWrite || isSafeReadOnlyBashCommand(command);
    if (isSafe && isToolAllowed('Bash', input, { ...config.rules, allow: ['Bash'] }))
      return allow('safe-bash');
  }
  if (mode !== 'auto') return ASK;
  if (isToolAllowed(canonicalToolNameForOrchestrator(toolName), input, config.rules, workplace)) {
    return allow('allow-rule');
  }
  return toolName === OMP_TASK_TOOL_NAME ? allow('auto-mode') : ASK;
}

export function isHalvoranMcpTool(toolName: string, { halvoranMcpToolNames }: OmpGateConfig): boolean {
  return halvoranMcpToolNames.includes(toolName);
}

/** A name may also stand for all tools of a server. */
function isDisallowed(toolName: string, { disallowedTools, halvoranMcpToolNames }: OmpGateConfig): boolean {
  return disallowedTools.some(
    (name) =>
      name === toolName ||
      (/^mcp__./.test(name) && !halvoranMcpToolNames.includes(name) && toolName.startsWith(`${name}_`)),
  );
}

const COORDINATING_OPERATIONS = ['wait', 'inbox', 'list', 'jobs'];
/** By them a message becomes the input of a process. */
const PROCESS_INPUTS = ['name', 'text', 'enter', 'keys', 'signal'];

/** Whether the call only concerns the agents of the session among themselves. */
export function isCoordinationHubCall(input: Record<string, unknown>): boolean {
  const { op, to } = input;
  if (typeof op !== 'string') return false;
  const operation = op.trim().toLowerCase();
  if (operation !== 'send') return COORDINATING_OPERATIONS.includes(operation);
  const feedsProcess = PROCESS_INPUTS.some((key) => input[key] !== undefined && input[key] !== null);
  return !feedsProcess && typeof to === 'string' && to.trim() !== '';
}

/**
 * Where the call works, if that is in the worktree and nothing changes what a command does: a variable such as
 * GIT_EXTERNAL_DIFF makes `git diff` run a program.
 */
function workplaceOf({ toolName, input }: ToolCall, worktreePath: string): Workplace | undefined {
  if (toolName !== OMP_BASH_TOOL_NAME) return { worktreePath, cwd: worktreePath };
  const { command, env, cwd: folder = '' } = input;
  if (typeof command !== 'string' || typeof folder !== 'string') return undefined;
  if (env !== undefined && !(isRecord(env) && Object.keys(env).length === 0)) return undefined;
  const cwd = followLinks(resolve(worktreePath, folder));
  const root = followLinks(worktreePath);
  return isWithin(cwd, root) && !looksLikeRepository(cwd, root) ? { worktreePath, cwd } : undefined;
}

/** Git takes a folder with the right files for a repository, and runs the programs that these name. */
function looksLikeRepository(folder: string, root: string): boolean {
  if (existsSync(join(folder, 'HEAD')) && !existsSync(join(folder, '.git'))) return true;
  return folder !== root && looksLikeRepository(dirname(folder), root);
}

const CLAUDE_NAMES: Record<string, string> = {
  bash: 'Bash',
  edit: 'Edit',
  fetch: 'WebFetch',
  find: 'Glob',
  glob: 'Glob',
  grep: 'Grep',
  ls: 'LS',
  read: 'Read',
  task: 'Agent',
  todo: 'TodoWrite',
  web_search: 'WebSearch',
  write: 'Write',
};

/** The name by which rules and people know the tool. */
export function canonicalToolNameForOrchestrator(toolName: string): string {
  return CLAUDE_NAMES[toolName] ?? toolName;
}
