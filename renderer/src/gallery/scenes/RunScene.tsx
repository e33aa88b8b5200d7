/*
 * Draws a sample run in two halves: a stage with the head of a sheet over the sample lanes, and an
 * aside where a short talk with the monitor stands above a composer. The stage keeps no state. The
 * aside holds only the text being typed, and both halves show fixed content, so neither needs a
 * run to exist.
 */
import { Pause } from 'lucide-react';
import { Button } from '../../components/basics/Button';
import { Composer } from '../../components/chat/Composer';
import { Message } from '../../components/chat/Message';
import { useDraft } from '../../data/useDraft';
import { Sheet, SheetHead } from '../../frame/Sheet';
import { minutesAgo } from '../samples';
import { SampleLanes } from '../sections/BoardSpecimens';

export function RunStage() {
  return (
    <Sheet
      head={
        <SheetHead title="Sprint: harbour notices">
          <span className="dim">48 min, $11.40</span>
          <Button isSmall icon={Pause}>
            Pause
          </Button>
        </SheetHead>
      }
    >
      <SampleLanes />
    </Sheet>
  );
}

export function RunAside() {
  // Sending just writes '' back into this draft, which empties the composer; the two messages
  // above are fixed, so the sent text is not added to them.
  const [draft, setDraft] = useDraft('sample:monitor');
  return (
    <>
      <section className="grow">
        <h2 className="h4">
          Monitor <span className="grow">watches this run</span>
        </h2>
        <Message at={minutesAgo(30)}>
          TASK-663 and TASK-664 change the same file. I let 663 land first.
        </Message>
        <Message at={minutesAgo(3)} isMine>
          Why is 664 in its second review?
        </Message>
      </section>
      <Composer
        placeholder="Ask or tell the monitor"
        draft={draft}
        onWrite={setDraft}
        onSend={() => setDraft('')}
      />
    </>
  );
}
