/** What surrounds the policy in the agent's process: what it was told, whom it asks, and the proof that it runs. */
import { writeFileSync } from 'node:fs';
import { isPermissionMode } from '../../../../../../shared/types/permissionMode';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../../shared/utils/parsedJson';
import { isLocalOnlyGitWriteCommand, runsOwnPrograms } from '../../../../orchestrator/inbox/localGitCommands';
import {
  identityFrom,
  ToolSocket,
  type ToolSocketIdentity,
} from '../../../../orchestrator/mcpServer/bridge/toolSocket';
import { errorMessage } from '../../../../utils/errorMessage';
import { setHalvoranDirectory } from '../../../../utils/halvoranDirectory';
import type { ToolCall } from './editedFiles';
import {
  canonicalToolNameForOrchestrator,
  decideToolCall,
  MOST_RESTRICTIVE_GATE_CONFIG,
  type OmpGateConfig,
} from './gatePolicy';

export const ENV_RUN_ID = 'HALVORAN_RUN_ID';
export const ENV_ORCH_SOCKET = 'HALVORAN_ORCH_SOCKET';
export const ENV_GATE_CONFIG = 'HALVORAN_OMP_GATE_CONFIG';
export const ENV_GATE_SENTINEL = 'HALVORAN_OMP_GATE_SENTINEL';

/** OMP takes 30 s without an answer for a refusal, unless it was told to wait longer. */
export const HUMAN_DECISION_BUDGET_MS = 25_000;

/** What both agents offer to an extension, as far as the gate needs it. */
export interface ExtensionApi {
  on(event: 'tool_call', handler: (call: ToolCall) => Promise<ToolCallResult | undefined>): void;
  on(event: 'session_shutdown', handler: () => void): void;
}

/** Without one the call runs. The agent's model reads the reason. */
export interface ToolCallResult {
  block: true;
  reason: string;
}

export interface GateRuntime {
  /** The program that the gate runs in, by which its questions are told from others. */
  client: string;
  config: OmpGateConfig;
  runId: string;
  /** Undefined when there is nobody to ask. */
  identity: ToolSocketIdentity | undefined;
  worktreePath: string;
  log: (message: string) => void;
  /** Aborted when the agent's session ends. */
  shutdown: AbortController;
}

let loads = 0;

/**
 * Puts the gate before all tool calls. The proof is written last: whoever finds it knows that the gate stands. A
 * sub-agent loads it anew in the same process.
 */
export function installGate(api: ExtensionApi, client: string): void {
  loads += 1;
  const tag = `p${process.pid}#${loads}`;
  const runtime = resolveGateRuntime(client, process.env, (message) =>
    console.error(`[halvoran gate ${tag}] ${message}`),
  );
  api.on('tool_call', createToolCallHandler(runtime));
  api.on('session_shutdown', () => runtime.shutdown.abort());
  writeGateSentinel(process.env[ENV_GATE_SENTINEL], runtime);
}

export function resolveGateRuntime(
  client: string,
  env: NodeJS.ProcessEnv,
  log: GateRuntime['log'],
): GateRuntime {
  const identity = identityFrom(env);
  const config = parseGateConfig(env[ENV_GATE_CONFIG], log);
  if (config.dataFolder) setHalvoranDirectory(config.dataFolder);
  return {
    ...{ client, config, runId: identity.runId, log },
    identity: identity.socketPath ? identity : undefined,
    worktreePath: process.cwd(),
    shutdown: new AbortController(),
  };
}

export function parseGateConfig(raw: string | undefined, log: GateRuntime['log']): OmpGateConfig {
  const told = parsedJson(raw ?? '');
  if (
    !isRecord(told) ||
    (told['permissionMode'] !== undefined && !isPermissionMode(told['permissionMode']))
  ) {
    log('the gate was told nothing that it can read, and asks about everything');
    return MOST_RESTRICTIVE_GATE_CONFIG;
  }
  const { humanDecisionBudgetMs: budget, ...rest } = told;
  const isBudget = typeof budget === 'number' && Number.isFinite(budget) && budget > 0;
  return {
    ...MOST_RESTRICTIVE_GATE_CONFIG,
    ...(rest as Partial<OmpGateConfig>), // the program has put it together
    ...(isBudget ? { humanDecisionBudgetMs: budget } : {}),
  };
}

/** False when there will be no file, upon which the program ends the agent. */
export function writeGateSentinel(
  path: string | undefined,
  { runId, log }: Pick<GateRuntime, 'runId' | 'log'>,
): boolean {
  if (!path?.trim()) {
    log(`${ENV_GATE_SENTINEL} is unset — the manager cannot confirm the gate loaded`);
    return false;
  }
  try {
    writeFileSync(path, JSON.stringify({ loadedAt: new Date().toISOString(), runId, pid: process.pid }));
    return true;
  } catch (error) {
    log(`failed to write the load sentinel at ${path} (${errorMessage(error)})`);
    return false;
  }
}

export function createToolCallHandler(runtime: GateRuntime) {
  return async ({ toolName, input }: ToolCall): Promise<ToolCallResult | undefined> => {
    const { config, worktreePath, log } = runtime;
    const call = { toolName, input: isRecord(input) ? input : {} };
    const place = { worktreePath, runsOwnPrograms: await mayRunOwnPrograms(call, worktreePath) };
    const decision = decideToolCall(call, config, place);
    switch (decision.kind) {
      case 'allow':
        if (decision.rule === 'dont-ask') log(`allowed ${toolName}, as this session asks nobody`);
        return undefined;
      case 'block':
        return refuse(toolName, decision.reason);
      case 'ask':
        return askPerson(runtime, call);
    }
  };
}

async function mayRunOwnPrograms({ input: { command } }: ToolCall, worktreePath: string): Promise<boolean> {
  const isGitWrite = typeof command === 'string' && isLocalOnlyGitWriteCommand(command);
  return isGitWrite && (await runsOwnPrograms(worktreePath));
}

async function askPerson(
  runtime: GateRuntime,
  { toolName, input }: ToolCall,
): Promise<ToolCallResult | undefined> {
  const { client, config, identity, shutdown } = runtime;
  if (!identity) return refuse(toolName, 'Nobody can be asked, since Halvoran cannot be reached.');
  const budget = new AbortController();
  const timer = setTimeout(() => budget.abort(), config.humanDecisionBudgetMs ?? HUMAN_DECISION_BUDGET_MS);
  const hangUp = () => budget.abort();
  shutdown.signal.addEventListener('abort', hangUp);
  // `asked`: it has been judged here, with all that the call holds, and not only by its name.
  const fields = { toolName: canonicalToolNameForOrchestrator(toolName), toolInput: input, asked: true };
  const socket = new ToolSocket(identity);
  const outcome = await socket.request('shell-approval-request', client, fields, budget.signal);
  socket.close();
  clearTimeout(timer);
  shutdown.signal.removeEventListener('abort', hangUp);

  if (budget.signal.aborted) {
    return refuse(
      toolName,
      'Nobody has decided in time. The question stays open: repeat the call to wait for the answer.',
    );
  }
  if (!outcome.ok) return refuse(toolName, outcome.error.message);
  const verdict = isRecord(outcome.data) ? outcome.data : {};
  if (verdict['permissionDecision'] === 'allow') return undefined;
  const reason = verdict['permissionDecisionReason'];
  return refuse(toolName, typeof reason === 'string' ? reason : '');
}

/** By its first words the chat knows a refusal from a failure. */
function refuse(toolName: string, why: string): ToolCallResult {
  const refusal = `Permission to use ${canonicalToolNameForOrchestrator(toolName)} has been denied.`;
  return { block: true, reason: why ? `${refusal} ${why}` : refusal };
}
