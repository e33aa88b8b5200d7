import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { useTranscript } from '../chat/useTranscript';
import { Message } from '../components/chat/Message';
import { Markdown } from '../components/documents/Markdown';
import { useRun } from './runsData';
import { runTalk } from './runTalk';

/** What the one who watches over the steps has to say. */
export function RunAside({ runId }: { runId: string }) {
  const { data: run } = useRun(runId);
  return run?.execution_model === 'programmatic' ? <Monitor run={run} /> : null;
}

function Monitor({ run }: { run: WorkflowRunRow }) {
  const { items } = useTranscript(runTalk({ runId: run.id }));
  return (
    <section className="grow monitor" tabIndex={0}>
      <h2 className="h4">
        Monitor <span className="grow">watches this run</span>
      </h2>
      {items.map((item) => {
        if (item.kind === 'person') {
          return (
            <Message key={item.id} at={item.sentAt} isMine>
              {item.text}
            </Message>
          );
        }
        return item.kind === 'work' ? null : (
          <Message key={item.id} at={item.at}>
            <Markdown text={item.text} />
          </Message>
        );
      })}
      {items.length === 0 && (
        <p className="dim">It tells here when something needs more than the next step.</p>
      )}
    </section>
  );
}
