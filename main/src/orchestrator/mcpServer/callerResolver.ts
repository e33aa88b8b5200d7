/** Finds out who speaks: everything follows from the run that a connection has proved to belong to. */
import { HUMAN_GATE_AGENT } from '../../../../shared/agents';
import { isAgentThreadSpawnId } from '../../../../shared/types/agentThread';
import { AGENT_SOURCE_PREFIX } from '../../../../shared/types/reviews';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { WorkflowRunRow } from '../../../../shared/types/workflowRows';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { statement } from '../../database/statement';
import type { AgentCaller } from './agentCaller';
import { CLAUDE_CODE_CLIENT } from './frames';

export interface ResolvedCaller {
  caller: AgentCaller;
  /** Null for the assistant, which has no run. */
  runStatus: RunStatus | null;
}

type CallingRun = Pick<
  WorkflowRunRow,
  'project_id' | 'status' | 'session_id' | 'execution_model' | 'current_step_id' | 'steps_snapshot_json'
> & { workflow_name: string; worktree_path: string | null; design_idea_id: string | null };

/**
 * A run without a session is still found, with null for what the session would supply, while a run
 * without its workflow row counts as gone. The run's own worktree goes before that of its session.
 */
const callingRun = statement<[runId: string], CallingRun>(`
  SELECT run.project_id, run.status, run.session_id, run.execution_model, run.current_step_id,
    run.steps_snapshot_json, COALESCE(run.worktree_path, session.worktree_path) AS worktree_path,
    workflow.name AS workflow_name, session.design_idea_id
  FROM workflow_runs AS run
  JOIN workflows AS workflow ON workflow.id = run.workflow_id
  LEFT JOIN sessions AS session ON session.id = run.session_id
  WHERE run.id = ?`);

/** Undefined when the run is gone. `client` is the program that the agent runs in. */
export function resolveCaller(db: DatabaseLike, runId: string, client: string): ResolvedCaller | undefined {
  // `client` is what the process says of itself; here it decides only how long an answer may be.
  const maxAnswer = client === CLAUDE_CODE_CLIENT ? 45_000 : 10_000;
  // This must come before the query: the assistant has no run to find and would be taken for one
  // that is gone.
  if (isAgentThreadSpawnId(runId)) {
    const nowhere = { programmatic: false, projectId: null, sessionId: null, worktreePath: null } as const;
    const actor = `${AGENT_SOURCE_PREFIX}assistant`;
    const caller = { kind: 'assistant', runId, ...nowhere, workflowName: null, actor, maxAnswer } as const;
    return { caller, runStatus: null };
  }
  const run = callingRun(db).get(runId);
  if (!run) return undefined;
  // A quick workflow makes the caller a chat, or a design if its session belongs to a design idea;
  // any other workflow makes it a flow. The actor does not follow that finer split: a design also
  // signs as `chat`.
  const isChat = run.workflow_name === QUICK_WORKFLOW_NAME;
  const caller: AgentCaller = {
    kind: isChat ? (run.design_idea_id ? 'design' : 'chat') : 'flow',
    runId,
    programmatic: run.execution_model === 'programmatic',
    projectId: run.project_id,
    sessionId: run.session_id,
    worktreePath: run.worktree_path,
    workflowName: run.workflow_name,
    actor: AGENT_SOURCE_PREFIX + (isChat ? 'chat' : roleIn(run)),
    maxAnswer,
  };
  // The status is handed on without being judged, so a run resolves in whatever state it is.
  return { caller, runStatus: run.status };
}

/** The agent of the step that we have started, or the flow whose agent leads the whole run. */
function roleIn({
  execution_model,
  current_step_id,
  steps_snapshot_json,
  workflow_name,
}: CallingRun): string {
  // Without a current step, or when the run is not programmatic, no agent of a single step can be
  // named.
  if (execution_model !== 'programmatic' || current_step_id === null) return workflow_name;
  const agents = parsedJson(steps_snapshot_json);
  // Only own keys count, so a step called `constructor` does not pick up an inherited member.
  const agent =
    isRecord(agents) && Object.hasOwn(agents, current_step_id) ? agents[current_step_id] : undefined;
  // With the snapshot {"build":"coder"} and the current step `build` this gives `coder`. A human
  // gate, a step that is not in the snapshot or a value that is no string gives the workflow's
  // name.
  return typeof agent === 'string' && agent !== HUMAN_GATE_AGENT ? agent : workflow_name;
}
