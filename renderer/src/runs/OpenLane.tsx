/*
 * Shows one lane of a sprint, either as a conversation or as its course with the changes and the
 * criteria of the task. The parent passes in the lane, its turns and the view, while the diff and
 * the task are fetched here. A lane at work in a programmatic run can also be sent back to a step
 * from its header.
 */
import { useQuery } from '@tanstack/react-query';
import type { RunTurn } from '../../../main/src/orchestrator/runs/runTurns';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import type { SprintLane } from '../../../shared/types/sprintBatch';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import type { FanOutInnerStep } from '../../../shared/types/workflows';
import { isTerminalStatus } from '../../../shared/workflows/runStateMachine';
import { keyInWords } from '../agents/groups';
import { Counts } from '../components/basics/Counts';
import { Line } from '../components/basics/Line';
import { Segments } from '../components/basics/Segments';
import { Markdown } from '../components/documents/Markdown';
import { mainProcess, queries } from '../data/mainProcess';
import { ActionMenu } from '../overlays/ActionMenu';
import { showChange } from '../review/diff/openChanges';
import { acceptanceOf, laneTurns, nameOfStep } from './laneInWords';
import { RunConversation } from './RunConversation';
import { steer } from './runActions';
import { Took } from './Took';

interface OpenLaneProps {
  run: WorkflowRunRow;
  lane: SprintLane;
  chain: readonly FanOutInnerStep[];
  /**
   * Only the turns of this lane, already filtered by the parent. Their number also serves to
   * refresh the diff.
   */
  turns: readonly RunTurn[];
  session?: Session;
  /**
   * The parent holds the view, because this component is mounted anew for each task and would
   * forget it.
   */
  view: LaneView;
  onView: (view: LaneView) => void;
}

export type LaneView = 'course' | 'talk';

/**
 * Kept as constants so that the ids have literal types that fit LaneView and not plain strings.
 */
const VIEWS = [
  { id: 'course', label: 'Course' },
  { id: 'talk', label: 'Conversation' },
] as const;

/** All there is to one task of a sprint: how it went so far, what has changed, and when it is done. */
export function OpenLane({ run, lane, chain, turns, session, view, onView }: OpenLaneProps) {
  return (
    <section className="open-lane" aria-label={lane.title ?? undefined}>
      <header className="row-x">
        <h3 className="title cut">{lane.title}</h3>
        <span className="grow" />
        <SendBack run={run} lane={lane} chain={chain} />
        <Segments label="What of this task" options={VIEWS} value={view} onChange={onView} />
      </header>
      {view === 'talk' ? (
        <RunConversation
          runId={run.id}
          taskId={lane.taskId}
          session={session}
          isWorking={lane.status === 'running'}
        />
      ) : (
        <div className="course" tabIndex={0}>
          <Course run={run} lane={lane} chain={chain} turns={turns} />
          <Changes run={run} lane={lane} session={session} turnCount={turns.length} />
          <DoneWhen taskId={lane.taskId} />
        </div>
      )}
    </section>
  );
}

/** To a step that it has been through, or once more through the one in hand. */
function SendBack({ run, lane, chain }: Pick<OpenLaneProps, 'run' | 'lane' | 'chain'>) {
  // This is -1 if the lane stands at no step of the chain, and then there is nothing to go back
  // to.
  const here = chain.findIndex(({ id }) => id === lane.currentStepId);
  const isLive = lane.status === 'running' && run.execution_model === 'programmatic';
  // The status of the run is checked besides that of the lane, as a lane may still read as running
  // when its run has ended.
  if (!isLive || here < 0 || isTerminalStatus(run.status)) return null;
  const { taskId } = lane;
  // The slice includes the step in hand: in a chain of a, b and c with b in hand, a and b are
  // offered, and c is not.
  return (
    <ActionMenu
      label="Send it back"
      actions={chain.slice(0, here + 1).map((step) => ({
        id: `lane.backTo.${step.id}`,
        label: `To “${nameOfStep(step)}”`,
        run: () =>
          steer(() => mainProcess.runs.rewindLane.mutate({ runId: run.id, taskId, stepId: step.id })),
      }))}
    >
      Send it back
    </ActionMenu>
  );
}

function Course({ run, lane, chain, turns }: Pick<OpenLaneProps, 'run' | 'lane' | 'chain' | 'turns'>) {
  // No turns can mean two things. A queued or blocked lane has not begun. Any other has, but its
  // agent has not reported a turn, and the words then depend on how the run is carried out.
  if (turns.length === 0) {
    const isBegun = lane.status !== 'queued' && lane.status !== 'blocked';
    if (!isBegun) return <p className="dim">Nobody has begun with it yet.</p>;
    const isLed = run.execution_model === 'programmatic';
    return (
      <p className="dim">
        {isLed ? 'Its agent gets ready.' : 'Its agents report to the one that leads the run.'}
      </p>
    );
  }
  // A turn may name a step that is not in the chain. Its id is then put into words, so the line
  // still has a name.
  const name = (stepId: string) => {
    const step = chain.find(({ id }) => id === stepId);
    return step ? nameOfStep(step) : keyInWords(stepId);
  };
  // The state of a turn comes from laneTurns, which needs the lane's status and the chain for it.
  // A turn at work gets no end time; a finished one without an end falls back to its start. Step
  // ids repeat when a lane is sent back, so the key includes the start time.
  return laneTurns(turns, lane.status, chain).map(({ turn, state, saying }) => (
    <Line
      key={turn.startedAt + turn.stepId}
      mark={state === 'atWork' ? 'run' : state === 'done' ? 'done' : 'fail'}
      label={state === 'sentBack' ? 'Sent back' : undefined}
      isCalm
      isCurrent={state === 'atWork'}
      meta={
        <Took from={turn.startedAt} to={state === 'atWork' ? undefined : (turn.endedAt ?? turn.startedAt)} />
      }
    >
      {name(turn.stepId)}
      {state === 'sentBack'
        ? ' sent it back: '
        : `, ${AGENT_PROVIDER_LABELS[turn.provider]}${saying && ': '}`}
      {saying}
    </Line>
  ));
}

interface ChangesProps extends Pick<OpenLaneProps, 'run' | 'lane' | 'session'> {
  /**
   * Used only in the query key, as a sign that the work has moved on.
   */
  turnCount: number;
}

/** What the commits that name the task have changed. */
function Changes({ run: { id: runId }, lane: { taskId, status }, session, turnCount }: ChangesProps) {
  // A new turn or a change of status makes a new key and so fetches the diff again. Until it
  // arrives the previous diff stays as placeholder, so the section does not vanish and come back.
  const { data: diff } = useQuery({
    queryKey: ['laneDiff', runId, taskId, status, turnCount],
    queryFn: () => mainProcess.runs.diff.query({ runId, taskId }),
    placeholderData: (before) => before,
  });
  // Covers both a diff that is not there yet and one without files, so an empty heading never
  // shows.
  if (!diff || diff.changedFiles.length === 0) return null;
  const { additions, deletions } = diff.stats;
  return (
    <section>
      <h4 className="h4">
        Changes{' '}
        <span className="grow">
          <Counts added={additions} removed={deletions} />
        </span>
      </h4>
      {diff.changedFiles.map((path) => (
        <button
          key={path}
          type="button"
          className="line-link"
          onClick={() => session && showChange(session.id, path)}
        >
          <Line>{path}</Line>
        </button>
      ))}
    </section>
  );
}

/** In the words of the task. Nothing tells which of them hold already. */
function DoneWhen({ taskId }: { taskId: string }) {
  const { data: task } = useQuery(queries.tasks.get.queryOptions({ taskId }));
  // The body is undefined until the task has loaded. Without criteria the whole section is left
  // out.
  const criteria = acceptanceOf(task?.body);
  if (!criteria) return null;
  return (
    <section>
      <h4 className="h4">Done when</h4>
      <div className="doc">
        <Markdown text={criteria} />
      </div>
    </section>
  );
}
