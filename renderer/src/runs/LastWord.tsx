/*
 * Asks for confirmation before a run is cancelled, restarted, handed over or rewound. The kind of
 * step selects a set of words together with a function that does the deed, so question and effect
 * stay in one place. Nothing is sent while the question stands: the function is handed on only
 * after the person confirms.
 */
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import type { WorkflowStep } from '../../../shared/types/workflows';
import { Confirmation } from '../components/asks/Confirmation';
import { mainProcess } from '../data/mainProcess';
import { steer } from './runActions';

const { runs } = mainProcess;

/** What a person is about to do to a run, and cannot take back. */
export type LastWordOn =
  { kind: 'cancel' | 'startAgain' | 'handOver' } | { kind: 'rewind'; step: WorkflowStep };

/**
 * The parent decides whether this is shown. Both answers call onClose, and confirming does so
 * before the change starts.
 */
interface LastWordProps {
  on: LastWordOn;
  run: WorkflowRunRow;
  onClose: () => void;
}

/** Says what becomes of the work, before anything happens. */
export function LastWord({ on, run: { id: runId }, onClose }: LastWordProps) {
  // Every kind must return its words here. Under strict null checks, a kind added to the type
  // without a case makes this destructuring fail to compile.
  const { question, about, confirm, change } = wordsFor(on, runId);
  return (
    <div className="last-word">
      <Confirmation
        question={question}
        confirm={confirm}
        keep="Leave it"
        onConfirm={() => {
          // The question goes away at once and does not wait for the main process. The promise is
          // dropped on purpose, as nothing here uses its result.
          onClose();
          void steer(change);
        }}
        onKeep={onClose}
      >
        {about}
      </Confirmation>
    </div>
  );
}

function wordsFor(on: LastWordOn, runId: string) {
  switch (on.kind) {
    case 'cancel':
      return {
        question: 'Cancel this run?',
        about:
          'Its agents stop, and it cannot go on later. The branch stays, with everything they have done.',
        confirm: 'Cancel the run',
        // A function and not a call: the words are built on each render, and a direct call would
        // cancel the run as soon as the question appears.
        change: () => runs.cancel.mutate({ runId }),
      };
    case 'startAgain':
      return {
        question: 'Cancel this run and start it again?',
        about: 'It begins with its first step. The branch stays, with everything that was done so far.',
        confirm: 'Start again',
        change: () => runs.cancelAndRestart.mutate({ runId }),
      };
    case 'handOver':
      return {
        question: 'Let one agent take over?',
        about:
          'It hears what is done and what is left, and you talk to it from then on. The steps end here for good.',
        confirm: 'Let it take over',
        // The text goes along with the request as the person's wish, though the person has not
        // typed it.
        change: () =>
          runs.handOver.mutate({
            runId,
            text: 'The person wants to go on in a conversation with one agent.',
          }),
      };
    // The only kind that carries data. The step gives its name to the question and its id to the
    // request, so both speak of the same step.
    case 'rewind': {
      const { id: stepId, name } = on.step;
      return {
        question: `Go back to “${name}”?`,
        about:
          'That step and all after it are done again. The branch stays, with everything that was done so far.',
        confirm: 'Go back',
        change: () => runs.rewind.mutate({ runId, stepId }),
      };
    }
  }
}
