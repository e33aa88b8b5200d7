import {
  AGENT_SOURCE_PREFIX,
  HUMAN_GATE_SOURCE_PREFIX,
  SIZE_GUARD_SOURCE,
} from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { findEntityById } from '../backlog/entityTable';
import type { RunCaller } from '../mcpServer/agentCaller';
import { ToolRefusal } from '../mcpServer/toolRegistry';
import { listRunOwnedIdeaIds } from '../runEntityOwnership';
import type { ReportArguments } from './agentTools';
import type { CreateReviewItem } from './reviewItemChanges';

const IDEA_SIZE_GUARD = 'idea-size-guard';

/** Whether the item asks what to do with an idea that is too large to be planned with others. */
export function isIdeaSizeGuard({ source }: { source: string | null }): boolean {
  return source === SIZE_GUARD_SOURCE;
}

/** The gates that an agent leading a run opens by itself. */
const AGENT_GATES = ['approve-ideas', 'approve-designs', 'approve-design', 'approve-brief', IDEA_SIZE_GUARD];

/**
 * The gate for which an agent stops its run until a person has decided. Whoever reads the decision knows the gate by
 * its payload, and acts on it.
 */
export function agentDecision(
  db: DatabaseLike,
  { title, body, payload }: ReportArguments,
  caller: RunCaller,
): CreateReviewItem {
  const { kind, runId, workflowName } = caller;
  const gate = payload?.gate ?? '';
  if (kind !== 'flow')
    throw new ToolRefusal('not_available', 'Only workflow runs have gates. Ask the user here.');
  if (gate === 'approve-plan') {
    const hint = 'Ask the user the question itself: only its answer reveals the plan or drops it.';
    throw new ToolRefusal('invalid_arguments', `payload.gate: approve-plan is no decision to file. ${hint}`);
  }
  if (!AGENT_GATES.includes(gate)) {
    throw new ToolRefusal('invalid_arguments', `payload.gate: one of ${AGENT_GATES.join(', ')}`);
  }
  const actor = AGENT_SOURCE_PREFIX + workflowName;
  const decision: CreateReviewItem = {
    op: 'create',
    kind: 'decision',
    blocking: true,
    actor,
    source: actor,
    runId,
    title,
    body,
    payload: { ...payload, kind: 'decision' },
  };
  if (gate !== IDEA_SIZE_GUARD) return decision;
  const idea = guardedIdea(db, runId, payload?.ideaRef ?? title);
  return {
    ...decision,
    source: HUMAN_GATE_SOURCE_PREFIX + IDEA_SIZE_GUARD,
    title: 'Idea too large to plan in one pass',
    entityType: 'idea',
    entityId: idea.id,
    payload: { ...payload, kind: 'decision', ideaRef: idea.ref },
  };
}

/** Named by its ref or id, alone or as "idea-size-guard: IDEA-007". */
function guardedIdea(db: DatabaseLike, runId: string, named: unknown): { id: string; ref: string } {
  const ideas = listRunOwnedIdeaIds(db, runId).flatMap((id) => findEntityById(db, id, 'idea')?.row ?? []);
  const words = String(named).split(/[\s:,]+/);
  const idea = ideas.find(({ id, ref }) => words.includes(ref) || words.includes(id));
  if (idea) return idea;
  const refs = ideas.map(({ ref }) => ref).join(', ');
  throw new ToolRefusal('invalid_arguments', `payload.ideaRef: one of ${refs || '(this run has no ideas)'}`);
}
