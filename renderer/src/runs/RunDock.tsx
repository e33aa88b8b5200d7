/*
 * Lets the person write to the leading agent of a run and shows the texts that still wait for it.
 * A text leaves the draft at once and goes out through tell, which puts it back if the answer has
 * a noOp or the call fails. Once a run is paused or over, an effect moves the waiting texts back
 * into the draft.
 */
import { useEffect } from 'react';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { isTerminalStatus } from '../../../shared/workflows/runStateMachine';
import { useTranscript } from '../chat/useTranscript';
import { Composer } from '../components/chat/Composer';
import { QueuedMessage } from '../components/chat/QueuedMessage';
import { mainProcess } from '../data/mainProcess';
import { putBack, useDraft } from '../data/useDraft';
import { steer } from './runActions';
import { isRunAtWork } from './runInWords';
import { runTalk } from './runTalk';
import { useQueuedInput } from './useQueuedInput';

const { runs } = mainProcess;

/** Puts what no agent has heard in front of what the person has written since. */
const giveBack = (runId: string, texts: readonly string[]): void =>
  putBack(`run:${runId}`, texts.join('\n\n'));

/** Where the person writes to the agent that leads a run. */
export function RunDock({ run, onSend }: { run: WorkflowRunRow; onSend: () => void }) {
  const { id: runId, status } = run;
  const [draft, write] = useDraft(`run:${runId}`);
  const { items } = useTranscript(runTalk({ runId }));
  const heard = items.filter(({ kind }) => kind === 'person').length;
  // This string changes with the status and with each further item of the person in the
  // transcript, say from "paused 2" to "paused 3".
  const { queued, readAgain, takeBack } = useQueuedInput(runId, `${status} ${heard}`);
  const isCutOff = status === 'paused' || isTerminalStatus(status);
  useEffect(() => {
    // The draft gets the texts that takeBack resolves with, not the queue as it was last rendered.
    if (isCutOff && queued.length > 0) void takeBack(queued).then((texts) => giveBack(runId, texts));
  }, [runId, queued, takeBack, isCutOff]);

  const tell = (text: string, deliver: () => Promise<object>) =>
    steer(async () => {
      try {
        const answer = await deliver();
        if ('noOp' in answer) giveBack(runId, [text]);
        return answer;
      } catch (error) {
        // The text is back in the draft before the error goes on to steer.
        giveBack(runId, [text]);
        throw error;
      } finally {
        void readAgain();
      }
    });
  const send = () => {
    const text = draft.trim();
    // Emptied before the call goes out, so that words written meanwhile stay, and a returned text
    // can go in front of them.
    write('');
    onSend();
    return tell(text, () =>
      status === 'failed' ? runs.reopen.mutate({ runId, text }) : runs.queueInput.mutate({ runId, text }),
    );
  };
  /** With all that waits, or that would take the next turn before it. */
  const sendNow = async (last = '') => {
    // If takeBack gives "a" and "b" and the last is "c", one message of three paragraphs goes out.
    // Empty parts drop out, and if nothing is left, nothing is sent.
    const text = [...(await takeBack(queued)), last].filter(Boolean).join('\n\n');
    if (text) await tell(text, () => runs.interruptAndSend.mutate({ runId, text }));
  };
  // A message reopens a failed run, so the composer stays on for it.
  const isOver = isTerminalStatus(status) && status !== 'failed';
  return (
    <div className="dock">
      <div>
        {queued.map((text) => (
          <QueuedMessage
            key={text}
            text={text}
            onSendNow={() => void sendNow()}
            onRemove={() => void takeBack([text])}
          />
        ))}
        <Composer
          placeholder="Message the agent that leads this run"
          draft={draft}
          onWrite={write}
          isWorking={isRunAtWork(run)}
          offBecause={isOver ? 'This run is over.' : undefined}
          onSend={() => void send()}
          onInterruptAndSend={() => {
            write('');
            void sendNow(draft.trim());
          }}
          onStop={() => void steer(() => runs.pause.mutate({ runId }))}
        />
      </div>
    </div>
  );
}
