/** The live runs that carry an entity: at work on it, on its sprint, or on the plan for it. */
import { resolveStepAgentKey } from '../../../../shared/agents/agentKeys';
import type { BacklogEntityType, InFlowRun } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { LIVE_RUN_STATUSES_SQL_IN, type RunStatus } from '../../../../shared/workflows/runStateMachine';
import { hasColumn } from '../../database/shape';
import { statement } from '../../database/statement';
import { SEED_IDEAS } from '../entityRunLinks';
import { hasRunFinished } from '../runs/finishedRuns';

/** How a run names the entity that it carries. */
interface Link {
  entity: string;
  joined?: string;
  /** What an older database may lack. */
  needs: [table: string, column: string];
}

/** Other workflows may be started with an idea too, but do not take it further. */
const PLANNING = `JOIN workflows ON workflows.id = run.workflow_id AND workflows.name IN ('planner', 'ship')`;

const DIRECT: Link = { entity: 'run.task_id', needs: ['workflow_runs', 'task_id'] };
const LANE: Link = {
  entity: 'lane.task_id',
  joined: 'JOIN sprint_batch_tasks lane ON lane.batch_id = run.batch_id',
  needs: ['sprint_batch_tasks', 'task_id'],
};
const SEED: Link = {
  entity: 'run.seed_idea_id',
  joined: PLANNING,
  needs: ['workflow_runs', 'seed_idea_id'],
};
const LISTED_SEED: Link = {
  entity: 'seed.value',
  joined: `${PLANNING} JOIN ${SEED_IDEAS} ON seed.type = 'text'`,
  needs: ['workflow_runs', 'seed_idea_ids'],
};

interface LiveRunRow {
  entity_id: string;
  id: string;
  status: RunStatus;
  current_step_id: string | null;
  steps_snapshot_json: string | null;
  session_id: string | null;
  session_name: string | null;
  awaits_approval: 0 | 1;
}

function liveRunsOf(links: Link[], entityCondition: string) {
  return statement<[{ id: string | null }], LiveRunRow>((db) => {
    const has = (table: string, column: string) => hasColumn(db, table, column);
    const hasSession = has('workflow_runs', 'session_id') && has('sessions', 'name');
    const columns = [
      'run.id, run.status, run.current_step_id, run.steps_snapshot_json, run.created_at',
      hasSession
        ? 'run.session_id, sessions.name AS session_name'
        : 'NULL AS session_id, NULL AS session_name',
      has('approvals', 'run_id')
        ? `EXISTS (SELECT 1 FROM approvals WHERE status = 'pending' AND run_id = run.id) AS awaits_approval`
        : '0 AS awaits_approval',
    ].join(', ');
    const linked = links
      .filter(({ needs }) => has(...needs))
      .map(
        ({ entity, joined = '' }) => `
          SELECT ${entity} AS entity_id, ${columns}
          FROM workflow_runs run ${joined} ${hasSession ? 'LEFT JOIN sessions ON sessions.id = run.session_id' : ''}
          WHERE run.status IN ${LIVE_RUN_STATUSES_SQL_IN} AND ${entity} ${entityCondition}`,
      );
    // A run that is linked in two ways carries the entity once.
    return `SELECT * FROM (${linked.join(' UNION ')}) ORDER BY julianday(created_at), id`;
  });
}

const runsOfAll = liveRunsOf([DIRECT, LANE, SEED, LISTED_SEED], 'IS NOT @id');
const runsOf = {
  idea: liveRunsOf([DIRECT, SEED, LISTED_SEED], '= @id'),
  epic: liveRunsOf([DIRECT], '= @id'),
  task: liveRunsOf([DIRECT, LANE], '= @id'),
};

export interface CarryingRun {
  entityId: string;
  run: InFlowRun;
  awaitsApproval: boolean;
}

/** The runs of one entity, or of all of them at once; oldest first. */
export function selectCarryingRuns(
  db: DatabaseLike,
  only?: { type: BacklogEntityType; id: string },
): CarryingRun[] {
  const rows = only ? runsOf[only.type](db).all({ id: only.id }) : runsOfAll(db).all({ id: null });
  const resting = new Set(rows.flatMap(({ id, status }) => (status === 'awaiting_review' ? [id] : [])));
  const finished = new Set([...resting].filter((runId) => hasRunFinished(db, runId)));
  return rows.map((row) => ({
    entityId: row.entity_id,
    run: {
      runId: row.id,
      status: row.status,
      hasFinished: finished.has(row.id),
      agent: agentLabel(row.current_step_id, row.steps_snapshot_json),
      sessionId: row.session_id,
      sessionName: row.session_name,
    },
    awaitsApproval: row.awaits_approval === 1,
  }));
}

/** Who is at work in the run: the agent of its current step, as far as that is known. */
function agentLabel(stepId: string | null, stepsSnapshotJson: string | null): string {
  if (!stepId) return 'agent';
  const steps = parsedJson(stepsSnapshotJson);
  const agent = isRecord(steps) ? steps[stepId] : null;
  if (typeof agent !== 'string' || !agent) return stepId;
  return resolveStepAgentKey(stepId, agent) ?? agent;
}
