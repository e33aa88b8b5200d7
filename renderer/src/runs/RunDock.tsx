import { useState } from 'react';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { isTerminalStatus } from '../../../shared/workflows/runStateMachine';
import { Composer } from '../components/chat/Composer';
import { QueuedMessage } from '../components/chat/QueuedMessage';
import { mainProcess } from '../data/mainProcess';
import { useDraft } from '../data/useDraft';
import { steer } from './runActions';
import { isRunAtWork } from './runInWords';

const { runs } = mainProcess;

/** Where the person writes to the agent that leads a run. */
export function RunDock({ run, onSend }: { run: WorkflowRunRow; onSend: () => void }) {
  const { id: runId } = run;
  const [draft, write] = useDraft(`run:${runId}`);
  const [queued, setQueued] = useState<readonly string[]>([]);
  const isWorking = isRunAtWork(run);
  // Its turn is over, so it has them.
  if (!isWorking && queued.length > 0) setQueued([]);
  const forget = (text: string) => setQueued((waiting) => waiting.filter((other) => other !== text));
  const send = () =>
    steer(async () => {
      const text = draft.trim();
      write('');
      onSend();
      try {
        const answer =
          run.status === 'failed'
            ? await runs.reopen.mutate({ runId, text })
            : await runs.queueInput.mutate({ runId, text });
        if ('queued' in answer) setQueued((waiting) => [...waiting, text]);
        if ('noOp' in answer) write(text);
        return answer;
      } catch (error) {
        write(text);
        throw error;
      }
    });
  const sendNow = (text: string) => steer(() => runs.interruptAndSend.mutate({ runId, text }));
  const takeBack = async (text: string) => {
    forget(text);
    await runs.dequeueInput.mutate({ runId, text });
  };
  const isOver = isTerminalStatus(run.status) && run.status !== 'failed';
  return (
    <div className="dock">
      <div>
        {queued.map((text) => (
          <QueuedMessage
            key={text}
            text={text}
            onSendNow={() => void takeBack(text).then(() => sendNow(text))}
            onRemove={() => void takeBack(text)}
          />
        ))}
        <Composer
          placeholder="Message the agent that leads this run"
          draft={draft}
          onWrite={write}
          isWorking={isWorking}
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
