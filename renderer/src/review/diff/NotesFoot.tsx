/*
 * Gathers the session's unsent notes into a strip from which they are sent as one message or
 * thrown away. Sending marks them first and takes that back if it fails; throwing away leaves an
 * undo in the toast. Without waiting notes there is neither a strip nor a key.
 */
import type { Session } from '../../../../shared/types/session';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { sendToSession } from '../../chat/sending';
import { Button } from '../../components/basics/Button';
import { counted } from '../../components/words';
import { attempt, showToast } from '../../overlays/toastMessages';
import { agentOf } from '../session';
import { notesAsMessage } from './notePlaces';
import { markNotes, throwAwayNotes, unsentNotes } from './notes';
import { useReview } from './reviews';

/** The notes that wait, and the one step that brings them all to the agent. */
export function NotesFoot({ session }: { session: Session }) {
  // A note whose field is still open counts too, once it holds more than spaces.
  const waiting = unsentNotes(useReview(session.id).notes);
  const agent = agentOf(session);
  const count = counted(waiting.length, 'note');
  const send: Action = {
    id: 'review.sendNotes',
    label: waiting.length === 1 ? 'Send note' : 'Send notes',
    keys: 'mod+enter',
    run: () =>
      attempt(async () => {
        markNotes(session.id, waiting, 'sent'); // at once, so that a second press sends nothing twice
        try {
          const { queued } = await sendToSession(session, notesAsMessage(waiting));
          showToast({
            text: `${agent} ${queued ? 'gets your notes when its turn ends' : 'has your notes'}.`,
          });
        } catch (error) {
          // Makes them wait again, so the strip returns for another try. The error is thrown on
          // for attempt to deal with.
          markNotes(session.id, waiting, 'draft');
          throw error;
        }
      }),
  };
  useActions(waiting.length > 0 ? [send] : []);
  // throwAwayNotes runs at once, while the toast is being put together; what it returns is the
  // undo.
  const throwAway = () =>
    showToast({ text: `Threw away ${count}.`, undo: throwAwayNotes(session.id, waiting) });
  if (waiting.length === 0) return null;
  return (
    <div className="strip mine" role="group" aria-label="Notes">
      <b>{count}</b>
      <span className="grow cut">Notes go to {agent} together, with their file and line.</span>
      <Button look="bare" isSmall onClick={throwAway}>
        Throw away
      </Button>
      <ActionButton action={send} isSmall />
    </div>
  );
}
