/** What a launch starts from where the user has chosen nothing. Main process and page share one answer. */
import { type AgentRuntime, isAgentRuntime } from '../agents/runtimes';
import { isRecord } from '../utils/isRecord';
import { type CliSubstrate, DEFAULT_SUBSTRATE, isCliSubstrate } from './executionModel';
import { isPermissionMode, type PermissionMode } from './permissionMode';

export type RunTypeKind = 'workflow' | 'quick';

/** The key under which the launch defaults of every quick session are stored. */
export const QUICK_RUN_TYPE_KEY = 'quick';

/** The key of one workflow's launches. */
export function workflowRunTypeKey(workflowId: string): string {
  return `workflow:${workflowId}`;
}

export function isQuickRunTypeKey(key: string): boolean {
  return key === QUICK_RUN_TYPE_KEY;
}

export function runTypeKindForKey(key: string): RunTypeKind {
  return isQuickRunTypeKey(key) ? 'quick' : 'workflow';
}

export const DEFAULT_WORKFLOW_MODEL = 'opus';
export const DEFAULT_QUICK_MODEL = 'opus';
export const DEFAULT_RUN_TYPE_MODEL_FLOORS: Record<RunTypeKind, string> = {
  workflow: DEFAULT_WORKFLOW_MODEL,
  quick: DEFAULT_QUICK_MODEL,
};

export const DEFAULT_QUICK_SUBSTRATE: CliSubstrate = 'interactive';
export const DEFAULT_RUN_TYPE_SUBSTRATE_FLOORS: Record<RunTypeKind, CliSubstrate> = {
  workflow: DEFAULT_SUBSTRATE,
  quick: DEFAULT_QUICK_SUBSTRATE,
};

/** Of the four-valued mode. The older "approve" or "ignore" has a constant of this name in permissionMode.ts. */
export const DEFAULT_PERMISSION_MODE: PermissionMode = 'default';

/** What the user chose for one kind of launch. Models and efforts are checked when an agent starts. */
export interface RunTypeDefault {
  model?: string;
  substrate?: CliSubstrate;
  reasoningEffort?: string;
  agentRuntime?: AgentRuntime;
}

/** In a merge, null takes a member away. */
export type RunTypeDefaultChange =
  | { kind: 'replace'; value: RunTypeDefault | null }
  | { kind: 'merge'; value: { [Member in keyof RunTypeDefault]: RunTypeDefault[Member] | null } };

/** By run-type key. Any text can be a key, "__proto__" too. */
export type RunTypeDefaults = Record<string, RunTypeDefault>;

/** The user's choices for every kind of launch. */
export interface GlobalLaunchDefaults {
  permissionMode?: PermissionMode;
  model?: string;
  substrate?: CliSubstrate;
  agentRuntime?: AgentRuntime;
}

export interface LaunchDefaults {
  model: string;
  permissionMode: PermissionMode;
  substrate: CliSubstrate;
  reasoningEffort?: string;
  agentRuntime?: AgentRuntime;
}

/**
 * For each field: the choice for this kind of launch, else the global one, else the floor. Both choices may come
 * from a hand-edited file, so what makes no sense counts as not chosen.
 */
export function resolveRunTypeLaunchDefaults(
  key: string,
  runTypeDefaults: RunTypeDefaults | undefined,
  globals: GlobalLaunchDefaults,
): LaunchDefaults {
  const kind = runTypeKindForKey(key);
  const own = runTypeDefault(runTypeDefaults, key) ?? {};
  return {
    model: [own.model, globals.model].find(isText)?.trim() ?? DEFAULT_RUN_TYPE_MODEL_FLOORS[kind],
    permissionMode: isPermissionMode(globals.permissionMode)
      ? globals.permissionMode
      : DEFAULT_PERMISSION_MODE,
    substrate:
      [own.substrate, globals.substrate].find(isCliSubstrate) ?? DEFAULT_RUN_TYPE_SUBSTRATE_FLOORS[kind],
    reasoningEffort: own.reasoningEffort,
    agentRuntime: [own.agentRuntime, globals.agentRuntime].find(isAgentRuntime),
  };
}

/** The entry of a map that may come from a hand-edited file. */
export function runTypeDefault(map: RunTypeDefaults | undefined, key: string): RunTypeDefault | undefined {
  const entry = isRecord(map) && Object.hasOwn(map, key) ? map[key] : undefined;
  return isRecord(entry) ? entry : undefined;
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}
