/*
 * Shows the margin notes and the bar for unsaved work with fixed sample data. Each of the five
 * notes stands in another state kind; 'changed' carries a round and 'failed' a reason beside the
 * kind, since the notes are told apart by that one state object. Both bars get handlers that do
 * nothing, so nothing is saved or dropped here. The second bar also passes disabledBecause, which
 * puts the blocked look next to the usable one.
 */
import { DocumentNote } from '../../components/documents/DocumentNote';
import { UnsavedWork } from '../../components/documents/UnsavedWork';
import { Specimen } from '../Specimen';

export function DocumentSpecimens() {
  return (
    <>
      <Specimen label="Notes in the margin: draft, sent, being worked on, changed, failed">
        <DocumentNote number={1} text="What about a sailing past midnight?" state={{ kind: 'draft' }} />
        <DocumentNote number={2} text="Cars need a warning at once." state={{ kind: 'sent' }} />
        <DocumentNote number={3} text="Say only the hour." state={{ kind: 'working' }} />
        <DocumentNote number={4} text="Name the storage library." state={{ kind: 'changed', round: 1 }} />
        <DocumentNote
          number={5}
          text="Turn the screen bright."
          state={{ kind: 'failed', because: 'A page cannot do that. It is in the spec for the app.' }}
        />
      </Specimen>
      <Specimen label="Unsaved work: can be saved, an entry is wrong" isWide>
        <UnsavedWork what="2 lines added, 1 removed" onSave={() => {}} onDiscard={() => {}}>
          Only tidewater gets them, from its next run on.
        </UnsavedWork>
        <br />
        <UnsavedWork
          what="Revision 8"
          disabledBecause="Fix 1 step to save"
          onSave={() => {}}
          onDiscard={() => {}}
        >
          1 step added, 1 moved to Codex. Sprints already running keep revision 7.
        </UnsavedWork>
      </Specimen>
    </>
  );
}
