/**
 * The names of the built-in agents. One key is the file stem of the agent's document, the `agent` of a
 * workflow step, the `agent_key` of an override, and part of the file name "halvoran-<key>.md" that an
 * agent tool reads.
 */
import type { CliTool } from './cliTools';

/** One key for each document in the `agents` folders of the built-in flows. */
export const CANONICAL_AGENT_KEYS = [
  'context',
  'research',
  'architecture',
  'adversarial-review',
  'epics',
  'tasks',
  'ui-prototype',
  'interview',
  'implement',
  'write-tests',
  'code-review',
  'address-review',
  'dependency-analyzer',
  'task-verify',
  'visual-verify',
  'sprint-verify',
  'sprint-review',
  'runbook-bootstrap',
  'compound-load',
  'compounder',
  'compound-writeback',
  'verify-setup',
] as const;
export type CanonicalAgentKey = (typeof CANONICAL_AGENT_KEYS)[number];

/** Stands where an agent's key stands and makes the step wait for a person. It is no agent. */
export const HUMAN_GATE_AGENT = 'human';

/** What a built-in agent's document says. */
export interface BuiltInAgentMetadata {
  agentKey: CanonicalAgentKey;
  name: `halvoran-${CanonicalAgentKey}`;
  description: string;
  systemPrompt: string;
  tools: CliTool[];
}

export function isCanonicalAgentKey(value: unknown): value is CanonicalAgentKey {
  return CANONICAL_AGENT_KEYS.some((key) => key === value);
}

/**
 * Labels that stored step snapshots carry from before an agent got its present key, as "<step id>/<label>":
 * one label may have meant different agents at different steps. None is known so far.
 */
const KEY_OF_OLDER_LABEL = new Map<string, CanonicalAgentKey>();

/** The agent that plays a step's role; null for a human gate and for a label of no known agent. */
export function resolveStepAgentKey(stepId: string, agent: string): CanonicalAgentKey | null {
  const label = normalizeAgentLabel(agent);
  if (isCanonicalAgentKey(label)) return label;
  return KEY_OF_OLDER_LABEL.get(`${stepId}/${label}`) ?? null;
}

/** Brings a label that a person or an agent wrote into the form of a key. */
export function normalizeAgentLabel(label: string): string {
  return label
    .trim()
    .toLowerCase()
    .replace(/^halvoran-/, '');
}
