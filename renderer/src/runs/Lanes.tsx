/*
 * Draws the lanes of a sprint as rows and opens one of them below. The lanes and the turns of the
 * run are loaded here, and the turns are divided among the lanes by task id. The chosen task and
 * the view are kept here too, so the view outlives a switch from one lane to another, although the
 * opened lane is mounted anew for each task.
 */
import { useState } from 'react';
import type { RunTurn } from '../../../main/src/orchestrator/runs/runTurns';
import type { Session } from '../../../shared/types/session';
import type { SprintLane } from '../../../shared/types/sprintBatch';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import type { FanOutInnerStep } from '../../../shared/types/workflows';
import { Lane, LaneHeads } from '../components/board/Lane';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { counted } from '../components/words';
import { aboutLane, laneState, nameOfStep } from './laneInWords';
import { type LaneView, OpenLane } from './OpenLane';
import { useLanes, useTurns } from './runsData';
import { Took } from './Took';
import { useWhenRead } from './useIsAsking';

interface LanesProps {
  run: WorkflowRunRow;
  chain: readonly FanOutInnerStep[];
  session?: Session;
}

/** One line for each task of a sprint, and below them all there is to the one in hand. */
export function Lanes({ run, chain, session }: LanesProps) {
  const query = useLanes(run.id);
  const turns = useTurns(run.id);
  // Holds an id and not a lane, because the lane objects may be replaced whenever the query gives
  // new data.
  const [chosenId, choose] = useState<string>();
  const [view, setView] = useState<LaneView>('course');
  const lanes = query.data;
  // A choice stays only if that lane is running. Otherwise it is cleared, and the fallback further
  // down picks a lane that is at work.
  useWhenRead(session?.id, () => {
    const isAtWork = lanes?.some(({ taskId, status }) => taskId === chosenId && status === 'running');
    if (!isAtWork) choose(undefined);
    setView('talk');
  });
  if (!lanes) return <Placeholder what="The tasks" query={query} />;
  // Past this point there is at least one lane, so the last fallback for the open lane finds
  // something.
  if (lanes.length === 0)
    return <Quiet title="No tasks yet" about="They come once the run has chosen them." />;
  // The person's choice goes first, then the first running lane, then the first of all. A chosen
  // task that has left the list falls through to the others. The result is an element of this same
  // array, which is why the rows can compare it by identity.
  const open =
    lanes.find(({ taskId }) => taskId === chosenId) ??
    lanes.find(({ status }) => status === 'running') ??
    lanes[0];
  // Merging is no step of the chain but gets a stop of its own: a chain of three steps is drawn
  // with four stops.
  const steps = [...chain.map(nameOfStep), 'Merged'];
  const atWork = lanes.filter(({ status }) => status === 'running').length;
  return (
    <div className="lanes" style={{ '--stops': steps.length } as object}>
      <div className="lane-rows">
        <LaneHeads steps={steps}>
          {counted(lanes.length, 'lane')}
          {atWork > 0 && `, ${atWork} at work`}
        </LaneHeads>
        {lanes.map((lane) => {
          // A lane without turns gets no time at all, since there is no start to count from.
          const own = turns.filter(({ taskId }) => taskId === lane.taskId);
          return (
            <Lane
              key={lane.taskId}
              title={lane.title ?? 'A task that is gone'}
              about={[lane.ref, aboutLane(lane, own)].filter(Boolean).join(' ')}
              steps={steps}
              state={laneState(lane, chain)}
              took={own[0] && <LaneTime lane={lane} turns={own} />}
              isOpen={lane === open}
              onOpen={() => choose(lane.taskId)}
            />
          );
        })}
      </div>
      {open && (
        <OpenLane
          key={open.taskId}
          run={run}
          lane={open}
          chain={chain}
          turns={turns.filter(({ taskId }) => taskId === open.taskId)}
          session={session}
          view={view}
          onView={setView}
        />
      )}
    </div>
  );
}

/**
 * Measures from the start of the first turn to the end of the last, so pauses between turns count
 * as well. It relies on the turns being in order of time.
 */
function LaneTime({ lane, turns }: { lane: SprintLane; turns: readonly RunTurn[] }) {
  const [first, last] = [turns[0], turns.at(-1)];
  if (!first || !last) return null;
  // A running lane has no end yet. For one that is not running, a last turn without an end time
  // counts up to its own start.
  const end = lane.status === 'running' ? undefined : (last.endedAt ?? last.startedAt);
  return <Took from={first.startedAt} to={end} />;
}
