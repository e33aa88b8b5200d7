/*
 * Lists the other tool calls that the same run waits for and allows or denies them together with
 * the open one.
 */
import type { ReviewItem } from '../../../shared/types/reviews';
import { Button } from '../components/basics/Button';
import { mainProcess } from '../data/mainProcess';
import { attempt } from '../overlays/toastMessages';
import { waitingToolCall } from './asks/permissionAsk';
import { toolCallInWords } from './asks/toolCall';
import { useInboxItems } from './inboxData';
import { ToolSubject } from './ToolSubject';

/** What else the same agent wants to do, so that all of it can be decided at once, after it was read. */
export function OtherCalls({ item }: { item: ReviewItem }) {
  const { data = [] } = useInboxItems(item.project_id, 'pending');
  const { run_id: runId } = item;
  // Keeps pending items of the same run, without the open one, for which waitingToolCall finds a
  // call. The rest give an empty array and so vanish.
  const others = data.flatMap((other) => {
    const call = other.run_id === runId && other.id !== item.id && waitingToolCall(other);
    return call ? [{ id: other.id, ...toolCallInWords(call.toolName, call.input) }] : [];
  });
  // Items without a run would match each other above, as their run ids are equally empty, so they
  // are ruled out here.
  if (!runId || others.length === 0) return null;
  // The open item is counted too: two others make “Allow all 3”. The mutations get only the run
  // id, not the calls listed.
  const count = others.length + 1;
  return (
    <section>
      <h2 className="h4">The same agent also waits for</h2>
      {others.map(({ id, question, subject }) => (
        <div key={id}>
          <p>{question}</p>
          <ToolSubject text={subject} />
        </div>
      ))}
      <div className="row-x">
        <Button onClick={() => attempt(() => mainProcess.approvals.approveRestOfRun.mutate({ runId }))}>
          Allow all {count}
        </Button>
        <Button onClick={() => attempt(() => mainProcess.approvals.rejectRestOfRun.mutate({ runId }))}>
          Deny all {count}
        </Button>
      </div>
    </section>
  );
}
