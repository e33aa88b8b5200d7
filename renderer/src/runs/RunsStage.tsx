/*
 * Shows the runs of the current project in a list or, if the place names an item, that one past
 * run. RunList sorts the runs into three groups and flattens these, with their headlines, into one
 * array of rows for VisibleRows. It gathers usage, workflows and open asks once for the whole list
 * and gives each RunRow its share. A click on a row goes to the place that placeOfRun works out.
 */
import { Workflow } from 'lucide-react';
import type { RunUsageRollup } from '../../../main/src/orchestrator/insightsQueries';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { parseTimestamp } from '../../../shared/utils/timestamps';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { keyInWords } from '../agents/groups';
import { Ago } from '../components/basics/Ago';
import { Mark } from '../components/basics/Mark';
import { VisibleRows } from '../components/lists/VisibleRows';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { goTo } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet, SheetHead } from '../frame/Sheet';
import { NoProject } from '../projects/NoProject';
import { useCurrentProject } from '../projects/projects';
import { useSession } from '../sessions/sessionStore';
import { nameOf } from '../workflows/names';
import { useWorkflows } from '../workflows/workflowsData';
import { PastRun } from './PastRun';
import { placeOfRun } from './place';
import { costInWords, RunTook } from './RunFacts';
import { isRunAtWork, nameOfRun } from './runInWords';
import { useRunInWords, useRuns, useUsage } from './runsData';
import { openRunStart } from './starting/runRequest';
import { useIsAsking } from './useIsAsking';

const start: Action = {
  id: 'runs.startFromList',
  label: 'Start a workflow',
  icon: Workflow,
  // Wrapped so that openRunStart gets no argument, whatever the caller of run passes.
  run: () => openRunStart(),
};

/** All runs of the project, or one whose session shows another by now or is gone. */
export function RunsStage({ place }: { place: Place }) {
  const project = useCurrentProject();
  // The key mounts PastRun afresh for another run, so no state is carried over from the one
  // before.
  if (place.item) return <PastRun key={place.item} runId={place.item} place={place} />;
  return (
    <Sheet
      head={
        <SheetHead title="Runs">{project && <ActionButton action={start} isSmall look="main" />}</SheetHead>
      }
    >
      {project ? <RunList projectId={project.id} /> : <NoProject about="Workflows run in a project." />}
    </Sheet>
  );
}

/** Nobody looks for the cost of older ones in a list. */
const WITH_COST = 100;

interface Group {
  name: string;
  count: number;
}

/**
 * Headlines and runs are told apart by the id field alone, so a Group must not get one.
 */
type Row = Group | WorkflowRunRow;

/**
 * A headline can use its name as key because each group name occurs once.
 */
const keyOf = (row: Row): string => ('id' in row ? row.id : row.name);

function RunList({ projectId }: { projectId: number }) {
  const query = useRuns(projectId);
  const runs = query.data ?? [];
  const { data: workflows = [] } = useWorkflows(projectId);
  const isAsking = useIsAsking();
  // Asked for the first 100 runs in the order of the query; rows after these show no cost. It
  // stands above the early returns because hooks must run on every render.
  const usage = useUsage(
    runs.slice(0, WITH_COST).map(({ id }) => id),
    runs.some(isRunAtWork),
  );
  // No data yet is not the same as an empty list: the first shows the placeholder, the second
  // offers to start a workflow.
  if (!query.data) return <Placeholder what="The runs" query={query} />;
  if (runs.length === 0) {
    return (
      <Quiet title="Nothing has run yet" about="A workflow leads agents from an idea to landed code.">
        <ActionButton action={start} />
      </Quiet>
    );
  }
  // Asking is tested first, so a run that waits for an answer is in the first group even if it
  // also counts as at work. The names here must match those in the array below, or runs would be
  // missing from the list.
  const groupOf = (run: WorkflowRunRow) =>
    isAsking(run) ? 'Wait for you' : isRunAtWork(run) ? 'At work' : 'Earlier';
  // Empty groups get no headline. With one run that asks, none at work and three earlier ones,
  // there are six rows: a headline with count 1, its run, a headline with count 3, and its three
  // runs. Within a group the order of the query stays.
  const rows = ['Wait for you', 'At work', 'Earlier'].flatMap((name): Row[] => {
    const members = runs.filter((run) => groupOf(run) === name);
    return members.length > 0 ? [{ name, count: members.length }, ...members] : [];
  });
  return (
    <VisibleRows rows={rows} keyOf={keyOf} estimatePx={46} className="run-list">
      {(row) =>
        'id' in row ? (
          <RunRow
            run={row}
            flow={workflows.find(({ id }) => id === row.workflow_id)}
            isAsking={isAsking(row)}
            usage={usage.find(({ runId }) => runId === row.id)}
          />
        ) : (
          <h2 className="h4">
            {row.name} <span className="grow">{row.count}</span>
          </h2>
        )
      }
    </VisibleRows>
  );
}

interface RunRowProps {
  run: WorkflowRunRow;
  flow: { name: string } | undefined;
  isAsking: boolean;
  usage: RunUsageRollup | undefined;
}

/**
 * The words for the state of a run take the place of its step once it neither works nor asks.
 */
function RunRow({ run, flow, isAsking, usage }: RunRowProps) {
  const session = useSession(run.session_id ?? undefined);
  const { mark, words } = useRunInWords(run, isAsking);
  const step = run.current_step_id && keyInWords(run.current_step_id);
  const flowName = flow && nameOf(flow);
  // The session's name goes first; once the session is gone, the run is named with the help of its
  // workflow.
  const name = session?.name ?? nameOfRun(run, flowName);
  // The second argument of placeOfRun is true only if the session still shows this very run. It is
  // false for a session that has moved on to another run, and for one that is gone.
  return (
    <button
      type="button"
      className="run-row"
      onClick={() => goTo(placeOfRun(run, session?.runId === run.id))}
    >
      <Mark kind={mark} label={words} isCalm={!isAsking} />
      <span className="who">
        <b className="cut">{name}</b>
        <span className="cut">{flowName}</span>
      </span>
      <span className="cut">{isRunAtWork(run) || isAsking ? step : words}</span>
      <span>
        <RunTook run={run} isAsking={isAsking} />
      </span>
      <span>{usage && costInWords(usage)}</span>
      <span>
        <Ago then={parseTimestamp(run.created_at).getTime()} />
      </span>
    </button>
  );
}
