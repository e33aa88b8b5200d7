/**
 * The agents of a run as roles of Codex, so that whoever leads the run can hand work to them. Each role lies in a file
 * that is named after its content: one that is there holds the right thing, whoever has written it.
 */
import { createHash } from 'node:crypto';
import { type Dirent, mkdirSync, readdirSync, rmSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { normalizeEffortSelection, providerForRuntime } from '../../../../../shared/agents';
import type { LoggerLike } from '../../../../../shared/types/seams';
import type { EffectiveAgent } from '../../../orchestrator/agents';
import { errorMessage } from '../../../utils/errorMessage';
import { getHalvoranSubdirectory } from '../../../utils/halvoranDirectory';
import { replaceSharedFile } from '../../../utils/replaceFile';
import { resolveAgentModelAlias } from '../agentModelContext';
import { tomlBasicString } from './tomlBasicString';

type Role = Pick<
  EffectiveAgent,
  'name' | 'description' | 'systemPrompt' | 'effort' | 'runtime' | 'providerModel'
>;

/** As a thread of Codex takes them, by name. */
export type CodexAgentRoles = Record<
  string,
  { config_file: string /** Codex leaves out a role without one. */; description: string }
>;

const ROLE_FILE_MAX_AGE_MS = 7 * 24 * 60 * 60_000;
const PRUNABLE_FILE = /^halvoran-.*\.toml(\..*\.tmp)?$/;

export const defaultCodexAgentRolesDir = (): string => getHalvoranSubdirectory('codex-roles');

let hasPruned = false;

/** A role that cannot be written is left out, and whoever leads the run does its work. */
export function materializeCodexAgentRoles(
  agents: readonly Role[],
  rolesDir: string,
  logger?: LoggerLike,
): CodexAgentRoles {
  mkdirSync(rolesDir, { recursive: true });
  if (!hasPruned) {
    hasPruned = true;
    pruneStaleCodexAgentRoleFiles(rolesDir, logger);
  }
  const roles: CodexAgentRoles = {};
  for (const agent of agents) {
    const content = renderCodexAgentRoleToml(agent);
    const digest = createHash('sha256').update(content).digest('hex').slice(0, 16);
    const file = join(rolesDir, `${agent.name}-${digest}.toml`);
    try {
      ensureRoleFile(file, content);
      roles[agent.name] = { config_file: file, description: agent.description || agent.name };
    } catch (error) {
      logger?.warn(`[CodexAgentRoles] could not write ${file}: ${errorMessage(error)}`);
    }
  }
  return roles;
}

/** The model that each of the roles is bound to; null where it has that of whoever calls it. */
export function codexAgentRoleModels(
  agents: readonly Role[],
  roles: CodexAgentRoles,
): Record<string, string | null> {
  const registered = agents.filter(({ name }) => name in roles);
  return Object.fromEntries(registered.map((agent) => [agent.name, pinnedModel(agent) ?? null]));
}

export function renderCodexAgentRoleToml(agent: Role): string {
  const settings = {
    developer_instructions: agent.systemPrompt,
    model: pinnedModel(agent),
    model_reasoning_effort: normalizeEffortSelection('codex', agent.effort),
  };
  return Object.entries(settings)
    .map(([key, value]) => (value === undefined ? '' : `${key} = ${tomlBasicString(value)}\n`))
    .join('');
}

/** Agents on other runtimes name models that Codex does not have. */
function pinnedModel({ runtime, providerModel }: Role): string | undefined {
  const isForCodex = runtime !== undefined && providerForRuntime(runtime) === 'codex';
  return isForCodex ? resolveAgentModelAlias('codex', providerModel) : undefined;
}

function ensureRoleFile(file: string, content: string): void {
  const present = statSync(file, { throwIfNoEntry: false });
  // A computer that lost its power may have kept the name and not the text.
  if (!present?.isFile() || present.size !== Buffer.byteLength(content)) {
    return replaceSharedFile(file, content);
  }
  const now = new Date();
  try {
    utimesSync(file, now, now); // it is still in use
  } catch {
    // At worst it is pruned too early, and written again.
  }
}

/** Deletes what no agent has used for a week, and answers how many files that were. */
export function pruneStaleCodexAgentRoleFiles(
  rolesDir: string,
  logger?: LoggerLike,
  now = Date.now(),
): number {
  let entries: Dirent[];
  try {
    entries = readdirSync(rolesDir, { withFileTypes: true });
  } catch (error) {
    logger?.warn(`[CodexAgentRoles] could not list ${rolesDir} for pruning: ${errorMessage(error)}`);
    return 0;
  }
  const isStale = (file: string) => now - statSync(file).mtimeMs > ROLE_FILE_MAX_AGE_MS;
  let pruned = 0;
  for (const entry of entries.filter(
    (candidate) => candidate.isFile() && PRUNABLE_FILE.test(candidate.name),
  )) {
    const file = join(rolesDir, entry.name);
    try {
      if (!isStale(file)) continue;
      rmSync(file);
      pruned++;
    } catch (error) {
      logger?.warn(`[CodexAgentRoles] could not prune ${file}: ${errorMessage(error)}`);
    }
  }
  return pruned;
}
