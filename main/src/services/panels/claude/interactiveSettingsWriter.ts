/**
 * What Claude Code is told through its settings when it runs in a terminal, where nobody can hand it a callback:
 * scripts that it starts as its hooks and as its browser.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { PermissionMode } from '../../../../../shared/types/permissionMode';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isRecord } from '../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../shared/utils/parsedJson';
import { OWN_FILES_ONLY, USER_BROWSER_ENV } from '../../../orchestrator/shellHooks/environment';
import { hostApplication } from '../../../utils/hostApplication';
import { findScriptRuntimeExecutable, runAsScriptRuntimeGuardEnv } from '../../../utils/scriptRuntime';
import { shippedFile } from '../../../utils/shippedFile';
import type { Environment } from '../../../utils/spawnMarker';
import { HOOK_TIMEOUT_SECONDS } from './toolPermissions';

/** Nobody waits for these hooks, so a program that does not listen must not hold the agent up. */
const NOTICE_TIMEOUT_SECONDS = 5;

const GATE_SCRIPT = 'preToolUseShellHook';
const EDITS = 'Edit|MultiEdit|NotebookEdit|Write';

interface HookGroup {
  matcher?: string;
  hooks: { type: 'command'; command: string; timeout: number }[];
}

export type InlineHooks = Record<'PreToolUse' | 'Stop' | 'SessionStart', HookGroup[]>;

/** `directory` is for a program that runs from its sources, beside which there are no finished scripts. */
export function resolveShellHookScriptPathForFilename(fileName: string, directory?: string): string {
  return directory && !hostApplication()?.isPackaged
    ? join(directory, fileName)
    : shippedFile(`orchestrator/shellHooks/${fileName}`);
}

/**
 * The hooks of a terminal. In a session that is not to be asked the agent judges by itself, and the gate only guards
 * our own files. What a spawn leaves open is gated.
 */
export async function resolveInlineGatingHooks(
  agentPermissionMode: PermissionMode | undefined,
  legacyMode: string | null | undefined,
  directory?: string,
): Promise<InlineHooks> {
  const group = async (script: string, matcher?: string, timeout = NOTICE_TIMEOUT_SECONDS, option = '') => {
    const path = resolveShellHookScriptPathForFilename(`${script}.cjs`, directory);
    const command = (await hookCommand(path)) + option;
    return { ...(matcher && { matcher }), hooks: [{ type: 'command' as const, command, timeout }] };
  };
  const isGated =
    legacyMode !== 'ignore' && agentPermissionMode !== 'auto' && agentPermissionMode !== 'dontAsk';
  return {
    PreToolUse: [
      await (isGated
        ? group(GATE_SCRIPT, '*', HOOK_TIMEOUT_SECONDS)
        : group(GATE_SCRIPT, EDITS, HOOK_TIMEOUT_SECONDS, ` ${OWN_FILES_ONLY}`)),
      await group('questionShellHook', 'AskUserQuestion'),
    ],
    Stop: [await group('stopShellHook')],
    SessionStart: [await group('conversationShellHook', 'clear|resume')],
  };
}

/** Claude Code hands it to a POSIX shell on every system. */
export async function hookCommand(scriptPath: string): Promise<string> {
  const runtime = await findScriptRuntimeExecutable();
  const guard = Object.entries(runAsScriptRuntimeGuardEnv(runtime)).map(
    ([name, value]) => `${name}=${value}`,
  );
  return [...guard, quoteForShell(runtime), quoteForShell(scriptPath)].join(' ');
}

function quoteForShell(word: string): string {
  return `'${word.replaceAll("'", `'\\''`)}'`;
}

/** Where a script cannot be started by its name alone, the agent opens its browser itself. */
export async function resolveBrowserEnv(directory?: string): Promise<Environment> {
  const canStartScripts =
    process.platform !== 'win32' && basename(await findScriptRuntimeExecutable()) === 'node';
  if (!canStartScripts) return {};
  return {
    BROWSER: resolveShellHookScriptPathForFilename('openUrl.cjs', directory),
    [USER_BROWSER_ENV]: process.env.BROWSER,
  };
}

/** Takes back what older releases wrote into the settings of a worktree: a gate that would ask a second time. */
export class InteractiveSettingsWriter {
  constructor(private readonly logger?: LoggerLike) {}

  remove(worktreePath: string): void {
    const path = join(worktreePath, '.claude/settings.json');
    const settings = readSettings(path);
    const hooks = settings?.['hooks'];
    const groups = isRecord(hooks) ? hooks['PreToolUse'] : undefined;
    if (!isRecord(hooks) || !Array.isArray(groups)) return;
    const kept = groups.filter((group) => !isOldGate(group));
    if (kept.length === groups.length) return;
    const cleaned = { ...settings, hooks: { ...hooks, PreToolUse: kept } };
    writeFileSync(path, `${JSON.stringify(cleaned, null, 2)}\n`);
    this.logger?.info(`[InteractiveSettingsWriter] removed the old gate from ${path}`);
  }
}

function readSettings(path: string): Record<string, unknown> | undefined {
  try {
    const settings = parsedJson(readFileSync(path, 'utf8'));
    return isRecord(settings) ? settings : undefined;
  } catch {
    return undefined; // most worktrees have none
  }
}

/** Other builds wrote other folders, so only the script's name tells. */
function isOldGate(group: unknown): boolean {
  if (!isRecord(group) || group['matcher'] !== '*' || !Array.isArray(group['hooks'])) return false;
  return group['hooks'].some(
    (hook) =>
      isRecord(hook) &&
      typeof hook['command'] === 'string' &&
      new RegExp(`${GATE_SCRIPT}\\.[cm]?js['"]?$`).test(hook['command']),
  );
}
