/*
 * Lists the steps of a run under their phases, each as a button with a mark and a small note on
 * its progress. The order comes from the definition and the status from the phase state, joined by
 * step id. markOfStep weighs the step against the whole run, because a step can still be running
 * while the run rests. StepMeta then chooses between a word, a count of lanes and a duration.
 */
import type { RunPhaseState } from '../../../main/src/orchestrator/runs/phaseState';
import type { RunTurn } from '../../../main/src/orchestrator/runs/runTurns';
import { isHumanGate, type WorkflowDefinition, type WorkflowStep } from '../../../shared/types/workflows';
import { isTerminalStatus } from '../../../shared/workflows/runStateMachine';
import { Mark } from '../components/basics/Mark';
import { classes } from '../components/classes';
import { isRunAtWork, type StepState, stepInWords } from './runInWords';
import { useLanes, useTurns } from './runsData';
import { Took } from './Took';

interface StepListProps {
  definition: WorkflowDefinition;
  state: RunPhaseState;
  openId: string | undefined;
  onOpen: (stepId: string) => void;
}

/** The steps as stations, from the first to the last. */
export function StepList({ definition, state, openId, onOpen }: StepListProps) {
  // Read once for the whole list and filtered for each step below. Turns with a task id belong to
  // a single lane and are kept out of the step's own time.
  const turns = useTurns(state.runId);
  // While the run works on, the mark of a failed step is shown calmly.
  const isAtWork = isRunAtWork(state);
  return (
    <div className="run-steps">
      {definition.phases.map((phase) => (
        <section key={phase.id}>
          <h2>{phase.label}</h2>
          <ol>
            {phase.steps.map((step) => {
              const stepState = state.stepStates.find(({ stepId }) => stepId === step.id);
              // A step of the definition that has no state is left out of the list.
              if (!stepState) return null;
              const { mark, words } = markOfStep(step, stepState, state);
              return (
                <li key={step.id}>
                  <button
                    type="button"
                    className={classes(
                      'run-step',
                      step.id === openId && 'on',
                      stepState.status === 'running' && 'now',
                      stepState.status === 'pending' && 'later',
                    )}
                    aria-current={step.id === openId ? 'step' : undefined}
                    title={step.name}
                    onClick={() => onOpen(step.id)}
                  >
                    <Mark kind={mark} label={words} isCalm={mark === 'fail' && isAtWork} />
                    <span className="cut">{step.name}</span>
                    <span className="meta">
                      <StepMeta
                        runId={state.runId}
                        step={step}
                        stepState={stepState}
                        turns={turns.filter(({ stepId, taskId }) => stepId === step.id && !taskId)}
                      />
                    </span>
                  </button>
                </li>
              );
            })}
          </ol>
        </section>
      ))}
    </div>
  );
}

/** A step that is in hand may rest with the person, or with the whole run. */
export function markOfStep(step: WorkflowStep, stepState: StepState, run: Pick<RunPhaseState, 'status'>) {
  // Past this line the step is running but the run is not at work, so the reason lies with the
  // run.
  if (stepState.status !== 'running' || isRunAtWork(run)) return stepInWords(stepState);
  // Tested before the pause and the ask, because a run that is over no longer waits for anybody.
  if (isTerminalStatus(run.status)) return { mark: 'idle', words: 'Stopped here' } as const;
  return run.status === 'paused'
    ? ({ mark: 'pause', words: 'Paused' } as const)
    : ({ mark: 'ask', words: isHumanGate(step) ? 'Waits for you' : 'Needs you' } as const);
}

interface StepMetaProps {
  runId: string;
  step: WorkflowStep;
  stepState: StepState;
  turns: readonly RunTurn[];
}

function StepMeta({ runId, step, stepState, turns }: StepMetaProps) {
  // A pending gate says whose turn it will be; after that its mark says enough.
  if (isHumanGate(step)) return stepState.status === 'pending' ? 'you' : null;
  // A step with lanes that is still pending goes on to the turns below.
  if (step.fanOut && stepState.status !== 'pending') return <LaneCount runId={runId} />;
  // Between two turns a person may have thought for hours.
  const last = turns.at(-1);
  if (!last) return null;
  // Only the last turn is measured: with turns from 10:00 to 10:05 and from 12:00 to 12:03, a
  // finished step shows three minutes and not two hours. A running step has no end yet. A finished
  // one whose turn lacks an end gets its start instead, so the time does not go on growing.
  const end = stepState.status === 'running' ? undefined : (last.endedAt ?? last.startedAt);
  return <Took from={last.startedAt} to={end} />;
}

/**
 * A component of its own, so that lanes are asked for only where a step has them.
 */
function LaneCount({ runId }: { runId: string }) {
  const lanes = useLanes(runId).data ?? [];
  const merged = lanes.filter(({ status }) => status === 'integrated').length;
  // With five lanes of which three are integrated it reads "3 of 5"; until there are lanes it
  // stays empty.
  return lanes.length > 0 ? `${merged} of ${lanes.length}` : null;
}
