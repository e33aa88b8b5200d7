import { useEffect } from 'react';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { isTerminalStatus } from '../../../shared/workflows/runStateMachine';
import { useTranscript } from '../chat/useTranscript';
import { Composer } from '../components/chat/Composer';
import { QueuedMessage } from '../components/chat/QueuedMessage';
import { mainProcess } from '../data/mainProcess';
import { useValue, Value } from '../data/store';
import { draftOf, useDraft } from '../data/useDraft';
import { steer } from './runActions';
import { isRunAtWork } from './runInWords';
import { runTalk } from './runTalk';

const { runs } = mainProcess;

interface Queued {
  text: string;
  since: number;
}

/** What each run's agent is to hear when its turn ends, also while nobody looks at the run. */
const queues = new Map<string, Value<readonly Queued[]>>();

function queueOf(runId: string): Value<readonly Queued[]> {
  const queue = queues.get(runId) ?? new Value<readonly Queued[]>([]);
  queues.set(runId, queue);
  return queue;
}

/** Puts what no agent has heard in front of what the person has written since. */
function giveBack(runId: string, texts: readonly string[]): void {
  const draft = draftOf(`run:${runId}`);
  draft.set([...texts, draft.get()].filter(Boolean).join('\n\n'));
}

/** Where the person writes to the agent that leads a run. */
export function RunDock({ run, onSend }: { run: WorkflowRunRow; onSend: () => void }) {
  const { id: runId, status } = run;
  const [draft, write] = useDraft(`run:${runId}`);
  const queue = queueOf(runId);
  const queued = useValue(queue);
  const { items } = useTranscript(runTalk({ runId }));
  const isCutOff = status === 'paused' || isTerminalStatus(status);
  useEffect(() => {
    if (queued.length === 0) return;
    const isHeard = ({ text, since }: Queued) =>
      items.some((item) => item.kind === 'person' && item.sentAt >= since && item.text.includes(text));
    const waiting = queued.filter((one) => !isHeard(one));
    if (isCutOff) {
      queue.set([]);
      giveBack(
        runId,
        waiting.map(({ text }) => text),
      );
    } else if (waiting.length < queued.length) {
      queue.set(waiting);
    }
  }, [runId, queue, queued, items, isCutOff]);

  const tell = (text: string, deliver: () => Promise<object>) =>
    steer(async () => {
      const since = Date.now();
      try {
        const answer = await deliver();
        if ('queued' in answer) queue.set([...queue.get(), { text, since }]);
        if ('noOp' in answer) giveBack(runId, [text]);
        return answer;
      } catch (error) {
        giveBack(runId, [text]);
        throw error;
      }
    });
  const send = () => {
    const text = draft.trim();
    write('');
    onSend();
    return tell(text, () =>
      status === 'failed' ? runs.reopen.mutate({ runId, text }) : runs.queueInput.mutate({ runId, text }),
    );
  };
  /** False when the agent has it by now. */
  const takeBack = async (text: string) => {
    queue.set(queue.get().filter((other) => other.text !== text));
    return (await runs.dequeueInput.mutate({ runId, text })).removed;
  };
  /** With all that waits, or that would take the next turn before it. */
  const sendNow = async (last = '') => {
    const texts: string[] = [];
    for (const { text } of queued) if (await takeBack(text)) texts.push(text);
    const text = [...texts, last].filter(Boolean).join('\n\n');
    if (text) await tell(text, () => runs.interruptAndSend.mutate({ runId, text }));
  };
  const isOver = isTerminalStatus(status) && status !== 'failed';
  return (
    <div className="dock">
      <div>
        {queued.map(({ text }) => (
          <QueuedMessage
            key={text}
            text={text}
            onSendNow={() => void sendNow()}
            onRemove={() => void takeBack(text)}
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
