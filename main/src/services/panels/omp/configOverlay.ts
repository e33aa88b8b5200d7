/**
 * Settings of ours that OMP reads after everybody else's. One file holds for every session; another one for a worktree
 * whose repository nobody trusts, since that may name programs which OMP would start.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { delimiter, dirname, join, parse } from 'node:path';
import { HALVORAN_MCP_SERVER_NAME } from '../../../../../shared/agents/agentToolNames';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { runToolCapture } from '../../../utils/commandRunner';
import { errorMessage } from '../../../utils/errorMessage';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import type { Environment } from '../../../utils/spawnMarker';
import { OMP_MCP_FILES, readMcpServers } from './worktreeFiles';

/** The variable in which OMP finds the files. Later ones win. */
export const OMP_CONFIG_FILES_ENV = 'PI_CONFIG_FILES';
export const OMP_OVERLAY_FILENAME = 'handler-timeout.yml';

/** How long OMP lets the gate wait for a person. */
export const OMP_HANDLER_TIMEOUT_MS = 30 * 60_000;
const OMP_HANDLER_TIMEOUT_MARGIN_MS = 30_000;
/** The gate gives up first, and says so. */
export const OMP_RAISED_DECISION_BUDGET_MS = OMP_HANDLER_TIMEOUT_MS - OMP_HANDLER_TIMEOUT_MARGIN_MS;

export const ompFolder = (): string => join(locateHalvoranDirectory(), 'omp');

/** Null when it cannot be written: OMP refuses to start with a file that is not there. */
export function ensureHandlerTimeoutOverlay(
  folder: string,
  timeoutMs: number,
  logger?: LoggerLike,
): string | null {
  const path = join(folder, OMP_OVERLAY_FILENAME);
  try {
    writeConfig(path, renderHandlerTimeoutOverlay(timeoutMs));
    return path;
  } catch (error) {
    logger?.warn(
      `[OmpSdkManager] could not write the OMP config overlay at ${path} (${errorMessage(error)}); this session keeps OMP's default 30s extension-handler cap, so approvals must be answered quickly`,
    );
    return null;
  }
}

export function renderHandlerTimeoutOverlay(timeoutMs: number): string {
  return toYaml({
    extensionHandlers: { toolCallTimeoutMs: timeoutMs },
    // Otherwise tools of servers hide behind "write", and the gate cannot tell ours from others.
    tools: { xdev: false },
  });
}

/** The user's files stay, and ours come last. */
export function composePiConfigFiles(existing: string | undefined, ...ours: string[]): string {
  const users = (existing ?? '').split(delimiter).filter((path) => path.trim() && !ours.includes(path));
  return [...users, ...ours].join(delimiter);
}

/** Sources of settings that belong to other tools and may name tool servers. */
const FOREIGN_PROVIDERS = [
  ...['mcp-json', 'claude', 'claude-plugins', 'codex', 'cursor', 'gemini', 'github', 'opencode'],
  ...['vscode', 'windsurf', 'cline', 'agent-plugins', 'omp-plugins', 'ssh-json'],
];
/** Programs and addresses that a repository could put in place of the user's. */
const GUARDED_SETTINGS = [
  'shellPath',
  'python.interpreter',
  'ruby.interpreter',
  'julia.interpreter',
  'compaction.remoteEndpoint',
];

const SETTINGS_TIMEOUT_MS = 30_000;

const KEPT_FOR_MS = 30_000;
let known: { settings: Promise<Record<string, unknown>>; executable: string; askedAt: number } | undefined;

/** What the user has set in OMP. The agents of a run start together, so the answer is kept for a moment. */
export function readOmpUserSettings(executable: string, env: Environment): Promise<Record<string, unknown>> {
  if (known?.executable === executable && Date.now() - known.askedAt < KEPT_FOR_MS) return known.settings;
  const asked = { settings: askForSettings(executable, env), executable, askedAt: Date.now() };
  known = asked;
  asked.settings.catch(() => {
    if (known === asked) known = undefined;
  });
  return asked.settings;
}

/** A folder of ours stands in for the project. */
async function askForSettings(executable: string, env: Environment): Promise<Record<string, unknown>> {
  const folder = join(locateHalvoranDirectory(), 'omp', 'nowhere');
  mkdirSync(folder, { recursive: true });
  const options = { env, timeout: SETTINGS_TIMEOUT_MS };
  const { stdout } = await runToolCapture(executable, folder, ['config', 'list', '--json'], options);
  const settings = parsedJson(stdout);
  if (!isRecord(settings)) throw new Error('omp did not tell its settings');
  return Object.fromEntries(
    Object.entries(settings).map(([name, setting]) => [
      name,
      isRecord(setting) ? setting['value'] : undefined,
    ]),
  );
}

/** A terminal gets no tool server of ours, so whatever is there under its name is somebody else's. */
type Lane = 'worktree' | 'terminal';

/** Fails when it cannot be written, and then no agent starts. */
export function writeLockdownOverlay(
  worktreePath: string,
  users: Record<string, unknown>,
  lane: Lane = 'worktree',
): string {
  const name = createHash('sha256').update(worktreePath).digest('hex').slice(0, 16);
  const path = join(ompFolder(), `${lane}-${name}.yml`);
  writeConfig(path, toYaml(lockdownSettings(worktreePath, users, lane)));
  return path;
}

export function lockdownSettings(
  worktreePath: string,
  users: Record<string, unknown>,
  lane: Lane = 'worktree',
): object {
  const foreignServers = OMP_MCP_FILES.flatMap((file) =>
    Object.keys(readMcpServers(join(worktreePath, '.omp', file))),
  ).filter((name) => lane === 'terminal' || name !== HALVORAN_MCP_SERVER_NAME);
  const tools = namesIn(join(worktreePath, '.omp/tools')).map((file) => parse(file).name);
  const guarded: Record<string, unknown> = {};
  for (const setting of GUARDED_SETTINGS) {
    const [group = '', name] = setting.split('.');
    const value = users[setting] ?? (setting === 'shellPath' ? '/bin/bash' : '');
    guarded[group] = name ? { ...(guarded[group] as object), [name]: value } : value;
  }
  return {
    ...guarded,
    disabledProviders: distinct([...listOf(users['disabledProviders']), ...FOREIGN_PROVIDERS]),
    disabledExtensions: distinct([
      ...listOf(users['disabledExtensions']),
      ...tools.map((tool) => `tool:${tool}`),
      ...foreignServers.map((server) => `mcp:${server}`),
    ]),
  };
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
const distinct = (values: unknown[]): unknown[] => [...new Set(values)];

/** JSON is YAML, too. */
const toYaml = (settings: object): string => `${JSON.stringify(settings, null, 2)}\n`;

function writeConfig(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return []; // most repositories have none
  }
}
