/*
 * Shows one step of a run: its name and model, its error if it has one, and a body that depends on
 * the kind of step, its status and how the run is led. StepPane tries the bodies in a fixed order:
 * the gate's text, the end of a walked run, the step's own content, lanes led by one agent, and
 * last the leader's pane. StepContent and LedLanes then choose between lanes, conversation and a
 * quiet notice.
 */
import { useQuery } from '@tanstack/react-query';
import { RotateCcw } from 'lucide-react';
import { type ComponentProps, useState } from 'react';
import type { RunPhaseState } from '../../../main/src/orchestrator/runs/phaseState';
import type { Session } from '../../../shared/types/session';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { isHumanGate, type WorkflowStep } from '../../../shared/types/workflows';
import { isTerminalStatus } from '../../../shared/workflows/runStateMachine';
import type { Ask } from '../asks/ask';
import { Button } from '../components/basics/Button';
import { Line } from '../components/basics/Line';
import { Segments } from '../components/basics/Segments';
import { Quiet } from '../components/states/Quiet';
import { mainProcess, queries } from '../data/mainProcess';
import { AfterRun } from './AfterRun';
import { GateText } from './GateText';
import { Lanes } from './Lanes';
import { LeaderPane } from './LeaderPane';
import { RunConversation } from './RunConversation';
import { steer } from './runActions';
import { isRejected, isRunAtWork, isWalked, type StepState, stepInWords } from './runInWords';
import { useTurns } from './runsData';

const { runs } = mainProcess;

interface StepPaneProps {
  run: WorkflowRunRow;
  step: WorkflowStep;
  state: RunPhaseState;
  session?: Session;
  /** What the person is asked at this step. */
  gate: Ask | undefined;
  onRewind: () => void;
}

/** What one step is about: what its agent does or has said, its lanes, or what the person is to decide. */
export function StepPane({ run, step, state, session, gate, onRewind }: StepPaneProps) {
  const { data: models = [] } = useQuery(queries.runs.getStepModels.queryOptions({ runId: run.id }));
  // Turns of single tasks do not count, since they belong to the lanes and not to the step.
  const hasOwnAgent = useTurns(run.id).some(({ stepId, taskId }) => stepId === step.id && !taskId);
  const stepState = state.stepStates.find(({ stepId }) => stepId === step.id);
  // Has to stay below the hooks, which must run on every render even if the step has no state.
  if (!stepState) return null;
  const { status, error } = stepState;
  // Going back to a step and trying it again are offered only in programmatic runs.
  const isLed = run.execution_model === 'programmatic';
  // At a gate, the answers say how to go on.
  const isResting = run.status === 'failed' || (run.status === 'awaiting_review' && !gate);
  // Takes in whatever status is neither pending nor running, so also a failed or rejected step.
  const isOver = status !== 'pending' && status !== 'running';
  // The order of the bodies matters. An open gate comes first, or StepContent would put a mere
  // notice in place of what is to be decided. A step with turns of its own shows them even if the
  // run is not programmatic. The model's name is left out for a step with lanes.
  return (
    <div className="step-pane">
      <header className="row-x">
        <h2 className="title">{step.name}</h2>
        <span className="dim">{!step.fanOut && models.find(({ stepId }) => stepId === step.id)?.label}</span>
        <span className="grow" />
        {isLed && isOver && run.status !== 'canceled' && (
          <Button look="bare" isSmall icon={RotateCcw} onClick={onRewind}>
            Go back to it
          </Button>
        )}
      </header>
      {error && (
        <div className="step-fault">
          <Line mark="fail" isCalm>
            {error}
          </Line>
          {isLed && isResting && (
            <Button
              isSmall
              onClick={() => steer(() => runs.retryStep.mutate({ runId: run.id, stepId: step.id }))}
            >
              Try this step again
            </Button>
          )}
        </div>
      )}
      {gate ? (
        <GateText ask={gate} run={run} before={step.id} />
      ) : isHumanGate(step) && status === 'done' && isWalked(state) ? (
        <AfterRun run={run} session={session} />
      ) : isLed || hasOwnAgent ? (
        <StepContent
          run={run}
          step={step}
          stepState={stepState}
          isStopped={isRejected(state)}
          session={session}
        />
      ) : step.fanOut && status !== 'pending' ? (
        <LedLanes run={run} chain={step.fanOut.inner} session={session} isInHand={status === 'running'} />
      ) : (
        <LeaderPane run={run} session={session} />
      )}
    </div>
  );
}

/**
 * With "as const" the ids keep their literal types, which the choice between the two views relies
 * on.
 */
const VIEWS = [
  { id: 'lanes', label: 'Tasks' },
  { id: 'talk', label: 'Conversation' },
] as const;

/** The lanes of a sprint that one agent leads. Whatever it asks stands in its conversation. */
function LedLanes({ isInHand, ...lanes }: ComponentProps<typeof Lanes> & { isInHand: boolean }) {
  // Taken out for the conversation, while the rest goes on to Lanes as it is.
  const { run, session } = lanes;
  const [chosen, choose] = useState<'lanes' | 'talk'>('lanes');
  // If the step is in hand but the run is not at work, the conversation is shown whatever was
  // chosen, because the question may stand there. The choice itself is kept and counts again once
  // the run works.
  const view = isInHand && !isRunAtWork(run) ? 'talk' : chosen;
  return (
    <>
      <Segments
        label="What of this step"
        className="led-lanes"
        options={VIEWS}
        value={view}
        onChange={choose}
      />
      {view === 'lanes' ? <Lanes {...lanes} /> : <LeaderPane run={run} session={session} />}
    </>
  );
}

interface StepContentProps extends Pick<StepPaneProps, 'run' | 'step' | 'session'> {
  stepState: StepState;
  /** At one of its gates. */
  isStopped: boolean;
}

function StepContent({ run, step, stepState, isStopped, session }: StepContentProps) {
  const { status } = stepState;
  // Gates end here in every status, as they have no agent whose words could be shown.
  if (status === 'pending' || isHumanGate(step)) {
    // After a rejection a pending step will not be reached by itself, so it must not say that it
    // begins later.
    if (status === 'pending' && isStopped) {
      return <Quiet title="Not done" about="You have stopped the run before it." />;
    }
    return <Quiet title={stepInWords(stepState).words} about={aboutStep(step, status)} />;
  }
  if (step.fanOut) return <Lanes run={run} chain={step.fanOut.inner} session={session} />;
  // One that has asked something rests, but goes on by itself once it is answered.
  const isAtWork = status === 'running' && run.status !== 'paused' && !isTerminalStatus(run.status);
  // The step's status counts here and not isRunAtWork, because RunConversation takes asks only
  // while isWorking is true. A step that waits for an answer would otherwise lose its question. No
  // task is passed, so the agent's label is looked up by the step.
  return <RunConversation runId={run.id} stepId={step.id} session={session} isWorking={isAtWork} />;
}

function aboutStep(step: WorkflowStep, status: StepState['status']): string {
  // StepContent brings a step that is no gate here only while it is pending, so the status needs
  // no further look.
  if (!isHumanGate(step)) return 'It begins once the steps before it are done.';
  if (status === 'rejected') return 'You have stopped the run here.';
  // Whatever is neither rejected nor done, such as a gate still pending, gets the last text.
  return status === 'done' ? 'You have decided here.' : 'Here the run asks for your decision.';
}
