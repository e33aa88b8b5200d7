import { flattenSteps, isHumanGate } from '../../../../../shared/types/workflows';
import { selectRunPhaseState } from '../../../orchestrator/runs/phaseState';
import { requireRunDefinition } from '../../../orchestrator/runs/runStepModels';
import type { DemoScriptContext } from '../scriptContext';

/** What is played for each step, by its id. Gates ask a person and have nothing to play. */
export type StepPlays = Readonly<Record<string, () => Promise<void>>>;

/**
 * Walks through the steps of the run, back from a gate where a person wants something changed. One that was paused
 * goes on where it stood. Answers what is left to say.
 */
export async function playSteps(
  context: DemoScriptContext,
  plays: StepPlays,
  lastWords: string,
): Promise<void> {
  const { db, runId } = context;
  const steps = flattenSteps(requireRunDefinition(db, runId));
  const { stepStates } = selectRunPhaseState(db, runId);
  const begin = stepStates.findIndex(({ status }) => ['pending', 'running', 'rejected'].includes(status));
  if (begin < 0) return context.say('This is a scripted answer. The demo has played all of this workflow.');
  for (let at = begin; at < steps.length; at++) {
    const step = steps[at]!;
    const play = plays[step.id];
    if (!play && !isHumanGate(step)) {
      context.reportStep(step.id, 'skipped');
      continue;
    }
    context.reportStep(step.id, 'running');
    await play?.();
    const verdict = play ? 'approve' : await context.passGate(step);
    context.reportStep(step.id, 'done');
    if (verdict === 'reject') return context.say('Then I leave it at that.');
    const again = steps.findIndex(({ id }) => id === (step.loopback ?? steps[at - 1]?.id));
    if (verdict === 'revise') at = Math.max(again, 0) - 1;
  }
  context.say(lastWords);
}
