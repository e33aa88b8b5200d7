/*
 * Shows the workflow runs of one owner, each as a line that opens onto its summary and agents. The
 * list query asks for runs without naming an owner. Change events are folded into that list by
 * applyChange, and each owner then filters out its own runs. Opening and closing is local to each
 * run, while putting one away is asked of the main process.
 */
import { useId, useState } from 'react';
import type {
  DynamicWorkflowAgentState,
  DynamicWorkflowChangedEvent,
  DynamicWorkflowRunState,
} from '../../../shared/types/dynamicWorkflows';
import { keyInWords } from '../agents/groups';
import { Button } from '../components/basics/Button';
import { Line } from '../components/basics/Line';
import { Mark } from '../components/basics/Mark';
import { Markdown } from '../components/documents/Markdown';
import { counted, inThousands } from '../components/words';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';
import { attempt } from '../overlays/toastMessages';

const { dynamicWorkflows } = mainProcess;

/** Workflows that Claude runs by itself. They belong to a session or, where an agent of a run began them, to that run. */
export function OwnWorkflows({ ownerId }: { ownerId: string }) {
  const { data: workflows = [] } = useLiveQuery(
    queries.dynamicWorkflows.list.queryOptions({}),
    fromSubscription(dynamicWorkflows.onChanged, undefined),
    applyChange,
  );
  return workflows
    .filter(({ sessionId }) => sessionId === ownerId)
    .map((workflow) => <OwnWorkflow key={workflow.wfRunId} workflow={workflow} />);
}

/**
 * Builds the next list from one event and leaves the old array untouched, so that the change is
 * seen as a new value.
 */
function applyChange(
  workflows: DynamicWorkflowRunState[],
  event: DynamicWorkflowChangedEvent,
): DynamicWorkflowRunState[] {
  // A changed event carries the whole run, a removed one just its id.
  const changedId = event.kind === 'changed' ? event.run.wfRunId : event.wfRunId;
  if (event.kind === 'removed') return workflows.filter(({ wfRunId }) => wfRunId !== changedId);
  const isKnown = workflows.some(({ wfRunId }) => wfRunId === changedId);
  // A run not seen before arrives as a change too, and goes to the end.
  if (!isKnown) return [...workflows, event.run];
  // The run is replaced where it stands, so the lines keep their order while it progresses.
  return workflows.map((workflow) => (workflow.wfRunId === changedId ? event.run : workflow));
}

const MARKS = { running: 'run', completed: 'done', failed: 'fail' } as const;

function OwnWorkflow({ workflow }: { workflow: DynamicWorkflowRunState }) {
  const { wfRunId, name, description, phases, status, agents, summary, totals } = workflow;
  const isRunning = status === 'running';
  // Undefined until somebody clicks. Until then a run is open while it is running and closes by
  // itself when it ends; after a click the choice holds, whatever the status becomes.
  const [chosen, choose] = useState<boolean>();
  const isOpen = chosen ?? isRunning;
  const agentsId = useId();
  const done = agents.filter((agent) => agent.status === 'done').length;
  // The run's own total wins where there is one, even if it is 0. Otherwise the agents' tokens are
  // added up, and a sum of 0 leaves the tokens out of the line.
  const tokens = totals?.totalTokens ?? agents.reduce((sum, agent) => sum + tokensOf(agent), 0);
  return (
    <article className="own-workflow" aria-label={keyInWords(name)}>
      <div className="row-x">
        <button
          type="button"
          aria-expanded={isOpen}
          aria-controls={agentsId}
          title={description}
          onClick={() => choose(!isOpen)}
        >
          <Mark kind={MARKS[status]} isCalm />
          <b>{keyInWords(name)}</b>
          <span className="cut dim">{phases.map(({ title }) => title).join(', ')}</span>
          <span className="meta">
            {isRunning
              ? `${done} of ${counted(agents.length, 'agent')} done`
              : counted(totals?.agentCount ?? agents.length, 'agent')}
            {tokens > 0 && `, ${inThousands(tokens)} tokens`}
          </span>
        </button>
        <Button
          look="bare"
          isSmall
          onClick={() => attempt(() => dynamicWorkflows.dismiss.mutate({ wfRunId }))}
        >
          Put away
        </Button>
      </div>
      <div id={agentsId} hidden={!isOpen} className="own-agents" tabIndex={0}>
        {summary && <Markdown text={summary} />}
        {agents.map((agent) => (
          <Line
            key={agent.agentId}
            mark={agent.status === 'running' ? 'run' : 'done'}
            meta={tokensOf(agent) > 0 && inThousands(tokensOf(agent))}
          >
            {agent.promptExcerpt ?? 'An agent'}
          </Line>
        ))}
      </div>
      {summary && !isOpen && <p className="cut">{summary}</p>}
    </article>
  );
}

/**
 * Counts that are missing add nothing: 1000 in and 200 out with no cache figures make 1200. Tokens
 * read from and written to the cache count in full. The sum needs no start value because the array
 * has four entries.
 */
const tokensOf = (agent: DynamicWorkflowAgentState): number =>
  [agent.inputTokens, agent.outputTokens, agent.cacheReadInputTokens, agent.cacheCreationInputTokens]
    .map((tokens) => tokens ?? 0)
    .reduce((sum, tokens) => sum + tokens);
