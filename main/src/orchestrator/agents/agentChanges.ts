/** What can be done with the agents of a project, each as one transaction. */
import { HUMAN_GATE_AGENT, isCanonicalAgentKey } from '../../../../shared/agents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { type AgentDraft, AgentOverrideError, validateAgentDraft } from './agentDraft';
import {
  type AgentOverrideRow,
  deleteAgentOverride,
  putAgentOverride,
  selectAgentOverride,
  selectOwnWorkflows,
} from './agentOverrideTable';

/**
 * `agentKey` and `expectedVersion` say which row is meant and in what state; the rest is the draft
 * that gets validated and stored.
 */
interface EditOf extends AgentDraft {
  agentKey: string;
  /** The version that the edit began from; without one it replaces whatever is stored. */
  expectedVersion?: number;
}

/**
 * `op` decides which other members exist. Overrides of built-in agents and custom agents share a
 * table, so each has its own operations, and using one on the other kind is refused.
 */
export type AgentChange =
  /** Gives the project its own version of a built-in agent. */
  | ({ op: 'upsert' } & EditOf)
  | ({ op: 'updateCustom' } & EditOf)
  /** The key is made from the name. */
  | ({ op: 'createCustom'; name: string } & AgentDraft)
  /** Brings the built-in agent back. */
  | { op: 'reset'; agentKey: string }
  | { op: 'deleteCustom'; agentKey: string };

/** Answers the key of the agent. A refusal throws, so that nothing of the change remains. */
export function writeAgentChange(db: DatabaseLike, projectId: number, change: AgentChange): string {
  // There is no default case: under strict null checks, an operation added to `AgentChange` but
  // not here fails to compile, as the function could end without a string.
  switch (change.op) {
    case 'upsert':
      return upsert(db, projectId, change);
    case 'createCustom':
      return createCustom(db, projectId, change);
    case 'updateCustom':
      return updateCustom(db, projectId, change);
    case 'reset':
      return reset(db, projectId, change.agentKey);
    case 'deleteCustom':
      return deleteCustom(db, projectId, change.agentKey);
  }
}

function upsert(db: DatabaseLike, projectId: number, { agentKey, expectedVersion, ...draft }: EditOf) {
  // Keeps custom agents out of this path, where they would be stored with a base agent.
  if (!isCanonicalAgentKey(agentKey)) {
    throw new AgentOverrideError('invalid_key', `There is no built-in agent "${agentKey}".`);
  }
  const fields = validateAgentDraft(agentKey, draft);
  // Has to come before the write, which raises the version. Where no override exists yet, the
  // version counts as 0.
  checkVersion(selectAgentOverride(db, projectId, agentKey), expectedVersion);
  // A base equal to the key marks the row as an override; custom agents are stored with null.
  putAgentOverride(db, { projectId, agentKey, baseAgentKey: agentKey }, fields);
  return agentKey;
}

function createCustom(
  db: DatabaseLike,
  projectId: number,
  { name, ...draft }: AgentDraft & { name: string },
) {
  const agentKey = keyFromName(name);
  // Validation sees the derived key too, so a name that leaves no usable key is refused as
  // `invalid_key` before the checks for reserved and taken keys.
  const fields = validateAgentDraft(agentKey, draft);
  if (isCanonicalAgentKey(agentKey) || agentKey === HUMAN_GATE_AGENT) {
    throw new AgentOverrideError('reserved_key', `The key "${agentKey}" belongs to Halvoran itself.`);
  }
  // `putAgentOverride` also serves edits and would replace an existing row, so a taken key has to
  // be caught here.
  if (selectAgentOverride(db, projectId, agentKey)) {
    throw new AgentOverrideError('duplicate_key', `This project has an agent "${agentKey}" already.`);
  }
  putAgentOverride(db, { projectId, agentKey, baseAgentKey: null }, fields);
  return agentKey;
}

function updateCustom(db: DatabaseLike, projectId: number, { agentKey, expectedVersion, ...draft }: EditOf) {
  const fields = validateAgentDraft(agentKey, draft);
  const row = selectAgentOverride(db, projectId, agentKey);
  // Covers both a missing row and an override of a built-in agent, so "context" is refused here
  // even when the project has its own version of it.
  if (!row?.is_custom) throw noCustomAgent(agentKey);
  checkVersion(row, expectedVersion);
  putAgentOverride(db, { projectId, agentKey, baseAgentKey: null }, fields);
  return agentKey;
}

function reset(db: DatabaseLike, projectId: number, agentKey: string): string {
  // The row is needed for more than its existence: `is_custom` tells whether a built-in agent
  // stands behind it. A custom agent has none to return to, so removing its row would be a
  // deletion.
  const row = selectAgentOverride(db, projectId, agentKey);
  if (!row) {
    const reason = `No override exists for agent "${agentKey}" in this project.`;
    throw new AgentOverrideError('invalid_key', reason);
  }
  if (row.is_custom) {
    const reason = `Agent "${agentKey}" is a custom agent — use deleteCustom, not reset.`;
    throw new AgentOverrideError('invalid_key', reason);
  }
  deleteAgentOverride(db, projectId, agentKey);
  return agentKey;
}

function deleteCustom(db: DatabaseLike, projectId: number, agentKey: string): string {
  const row = selectAgentOverride(db, projectId, agentKey);
  if (!row) throw noCustomAgent(agentKey);
  if (!row.is_custom) {
    const reason = `Agent "${agentKey}" is a builtin override — use reset, not deleteCustom.`;
    throw new AgentOverrideError('invalid_key', reason);
  }
  // Looked up in the same transaction as the deletion, so the answer still holds when the row
  // goes. A step that names the agent would otherwise be left pointing at nothing.
  const names = workflowsBinding(db, projectId, agentKey);
  if (names.length > 0) {
    const reason = `Agent "${agentKey}" is referenced by workflow(s): ${names.join(', ')}. Remove it from those steps first.`;
    throw new AgentOverrideError('duplicate_key', reason);
  }
  deleteAgentOverride(db, projectId, agentKey);
  return agentKey;
}

/** The names of the project's own workflows in which a step is the agent's. One that cannot be read binds none. */
export function workflowsBinding(db: DatabaseLike, projectId: number, agentKey: string): string[] {
  // Takes unknown because a stored step may be anything, such as null or a number; those simply do
  // not match.
  const isOfAgent = (step: unknown) => isRecord(step) && step['agent'] === agentKey;
  // The search goes from phases to steps, and from each step into the `inner` list of its
  // `fanOut`, one level deep. `some` stops at the first match, so a workflow that uses the agent
  // in several steps is still named once.
  return selectOwnWorkflows(db, projectId)
    .filter(({ specJson }) =>
      listIn(parsedJson(specJson), 'phases')
        .flatMap((phase) => listIn(phase, 'steps'))
        .some(
          (step) => isOfAgent(step) || (isRecord(step) && listIn(step['fanOut'], 'inner').some(isOfAgent)),
        ),
    )
    .map(({ name }) => name);
}

/**
 * Anything but a list under `member` becomes an empty one. That lets the search pass over a
 * missing or malformed part without a check at each level: `listIn(null, 'steps')` and `listIn({},
 * 'inner')` both give [].
 */
function listIn(value: unknown, member: string): unknown[] {
  const list = isRecord(value) ? value[member] : undefined;
  return Array.isArray(list) ? list : [];
}

/** "Mcp Helper" gives "mcp-helper". */
function keyFromName(name: string): string {
  // The order of the steps matters: lower-casing must precede the filter, which would turn
  // capitals into dashes. "Ärger 2 / Büro" becomes "arger 2 / buro" and then "arger-2-buro". Each
  // run of other characters gives a single dash, so trimming one dash at either end is enough. A
  // name without Latin letters or digits ends as an empty string.
  return name
    .normalize('NFKD')
    .replace(/\p{Mark}/gu, '') // the dots of "ä", which the line before has parted from their letter
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
}

function checkVersion(row: AgentOverrideRow | null, expected: number | undefined): void {
  // Without an expectation the check passes. A missing row counts as version 0, so expecting 0
  // means that nobody has stored one yet, while expecting 1 when the row is at 2 is a conflict.
  if (expected === undefined || (row?.version ?? 0) === expected) return;
  throw new AgentOverrideError('version_conflict', 'The agent was changed meanwhile.');
}

/**
 * Returned, not thrown, so that the `throw` stands at the call and the compiler knows the row
 * exists after it.
 */
function noCustomAgent(agentKey: string): AgentOverrideError {
  return new AgentOverrideError('invalid_key', `No custom agent "${agentKey}" exists in this project.`);
}
