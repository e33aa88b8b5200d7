/*
 * Decides from a run's status and step states what can be done with it, and wraps each deed as an
 * action for the interface. The branches of `useRunActions` go from failed through other terminal
 * statuses to paused and the rest, and the first that fits returns. Deeds either go to the main
 * process through `steer`, which shows a refusal as a toast, or call `ask`, which leaves the deed
 * to whoever puts the question.
 */
import { useQuery } from '@tanstack/react-query';
import { Ban, ListChecks, MessageSquare, Pause, Play, RotateCcw } from 'lucide-react';
import type { RunPhaseState } from '../../../main/src/orchestrator/runs/phaseState';
import { providerSupportsOrchestrated } from '../../../shared/types/executionModel';
import type { NoOp } from '../../../shared/types/noOp';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { parsedJson } from '../../../shared/utils/parsedJson';
import {
  allowedSourcesFor,
  isTerminalStatus,
  type RunStatus,
} from '../../../shared/workflows/runStateMachine';
import type { Action } from '../actions/action';
import { GO_ON } from '../chat/sending';
import { mainProcess } from '../data/mainProcess';
import { NO_OP_SENTENCES } from '../data/refusals';
import { attempt, showToast } from '../overlays/toastMessages';
import type { LastWordOn } from './LastWord';
import { isAtEnd } from './runInWords';
import { openRunStart } from './starting/runRequest';

const { runs } = mainProcess;

/** Says why, when the run was not in a state for it. */
export const steer = (change: () => Promise<object | undefined>): Promise<void> =>
  attempt(async () => {
    // Called in here rather than handed over as a promise, so that whatever it throws falls within
    // `attempt`.
    const answer = await change();
    if (answer && 'noOp' in answer) showToast({ text: NO_OP_SENTENCES[(answer as NoOp).reason] });
  });

/** For an ask, to which a run that has moved on is a refusal. */
export async function orRefuse(change: Promise<object | undefined>): Promise<void> {
  // Unlike `steer`, this takes a call already under way and throws the refusal, so the caller has
  // to catch it.
  const answer = await change;
  if (answer && 'noOp' in answer) throw new Error(NO_OP_SENTENCES[(answer as NoOp).reason]);
}

/** Where a run can change hands. */
const HAND_OVER_FROM: readonly RunStatus[] = ['running', 'awaiting_review', 'failed'];

interface RunActions {
  /** What one does most in this state. */
  first?: Action;
  others: Action[];
}

/** `ask` asks before what cannot be undone. */
export function useRunActions(
  run: WorkflowRunRow,
  state: RunPhaseState,
  ask: (about: LastWordOn) => void,
): RunActions {
  const { id: runId, status, substrate } = run;
  const again: Action = {
    id: 'runs.restart',
    label: 'Start again',
    icon: RotateCcw,
    // Offered only for a failed run, where it goes ahead at once. A run that is not over gets
    // `runs.cancelAndRestart` instead, which asks first.
    run: () => steer(() => runs.restart.mutate({ runId })),
  };
  // Status and current step are part of the key, so the question is put again whenever the run
  // moves on. Until an answer is there, `findings` is undefined and the action is left out.
  const { data: findings } = useQuery({
    queryKey: ['findingsToAddress', runId, status, state.currentStepId],
    queryFn: () => runs.canAddressReviewFindings.query({ runId }),
    enabled: !isTerminalStatus(status),
  });
  // All three must hold: Halvoran leads the run step by step, its status is in the list above, and
  // its provider can lead a whole run.
  const canHandOver =
    run.execution_model === 'programmatic' &&
    HAND_OVER_FROM.includes(status) &&
    providerSupportsOrchestrated(run.agent_provider);
  const handOver: Action[] = canHandOver
    ? [
        {
          id: 'runs.handOver',
          label: 'Let one agent take over',
          icon: MessageSquare,
          run: () => ask({ kind: 'handOver' }),
        },
      ]
    : [];
  // Stands before the general test for terminal statuses, so that a failed run can be reopened
  // whether or not that test counts it as over.
  if (status === 'failed') {
    const goOn: Action = {
      id: 'runs.reopen',
      label: 'Go on',
      icon: Play,
      run: () => steer(() => runs.reopen.mutate({ runId, text: GO_ON })),
    };
    return { first: goOn, others: [again, ...handOver] };
  }
  if (isTerminalStatus(status)) {
    // Stored as JSON text. `[3, 7]` becomes `['3', '7']`; anything that is not an array adds no
    // `ideaIds`, and only the workflow is carried over.
    const ideaIds = parsedJson(run.seed_idea_ids);
    const another: Action = {
      id: 'runs.another',
      label: 'Start another like it',
      icon: RotateCcw,
      run: () =>
        openRunStart({
          workflowId: run.workflow_id,
          ...(Array.isArray(ideaIds) && { ideaIds: ideaIds.map(String) }),
        }),
    };
    return { first: another, others: [] };
  }
  const others: Action[] = [
    ...(findings?.canAddress
      ? [
          {
            id: 'runs.addressFindings',
            label: 'Address the findings',
            icon: ListChecks,
            run: () => steer(() => runs.addressReviewFindings.mutate({ runId })),
          },
        ]
      : []),
    ...handOver,
    { id: 'runs.cancel', label: 'Cancel', icon: Ban, run: () => ask({ kind: 'cancel' }) },
    {
      id: 'runs.cancelAndRestart',
      label: 'Cancel and start again',
      icon: RotateCcw,
      run: () => ask({ kind: 'startAgain' }),
    },
  ];
  if (status === 'paused') {
    const resume = () => steer(() => runs.resume.mutate({ runId }));
    return { first: { id: 'runs.resume', label: 'Go on', icon: Play, run: resume }, others };
  }
  // With every step over or one rejected, `isAtEnd` rules out a pause. `first` is then missing
  // altogether, and only the others are offered.
  const canPause = substrate === 'sdk' && allowedSourcesFor('paused').includes(status) && !isAtEnd(state);
  const pause = () => steer(() => runs.pause.mutate({ runId }));
  return {
    ...(canPause && { first: { id: 'runs.pause', label: 'Pause', icon: Pause, run: pause } }),
    others,
  };
}
