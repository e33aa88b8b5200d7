/**
 * An agent that leads a sprint hands each step to an agent of its own, and may forget to say how far a task has come.
 * What it hands out tells as much.
 */
import { normalizeAgentLabel } from '../../../../shared/agents/agentKeys';
import { isAgentDispatchToolName } from '../../../../shared/agents/cliTools';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { SPRINT_LANE_STEP_IDS, SPRINT_SUBAGENT_TO_LANE_STEP } from '../../../../shared/types/sprintBatch';
import { resolveRunFanOutInner } from '../laneChainResolution';

export interface ToolUse {
  toolName: string;
  toolInput: Record<string, unknown>;
}

export interface Dispatch {
  agentName: string;
  prompt: string;
}

/** Null for any other tool use. */
export function readDispatch({ toolName, toolInput }: ToolUse): Dispatch | null {
  const { subagent_type: agentName, prompt } = toolInput;
  if (!isAgentDispatchToolName(toolName) || typeof agentName !== 'string' || typeof prompt !== 'string')
    return null;
  return { agentName, prompt };
}

export interface LaneStep {
  stepId: string;
  /** All steps that lanes of the run go through. */
  stepIds: readonly string[];
}

/** What an agent is there for; null for one that works on no single task. */
export function laneStepOfAgent(db: DatabaseLike, runId: string, agentName: string): LaneStep | null {
  const chain = resolveRunFanOutInner(db, runId);
  const stepId = chain
    ? chain.find(({ agent }) => `halvoran-${normalizeAgentLabel(agent)}` === agentName)?.id
    : SPRINT_SUBAGENT_TO_LANE_STEP[agentName];
  return stepId ? { stepId, stepIds: chain?.map(({ id }) => id) ?? SPRINT_LANE_STEP_IDS } : null;
}

/** "TASK-1" does not stand in "TASK-12". Only the right edge counts: refs are written behind all kinds of things. */
export function mentions(prompt: string, name: string): boolean {
  if (!name) return false;
  for (let at = prompt.indexOf(name); at !== -1; at = prompt.indexOf(name, at + 1)) {
    if (!/[A-Za-z0-9]/.test(prompt.charAt(at + name.length))) return true;
  }
  return false;
}
