/*
 * Reads a session's changes and turns the result into one of three bodies: a placeholder while
 * there is nothing to rely on, a message when no file differs, or the Review with its files. The
 * head sets layout and comparison, and the foot gathers the notes. The layout is a shared value,
 * which both the segments and the keyboard action write.
 */
import type { Session } from '../../../../shared/types/session';
import { useActions } from '../../actions/keyboard';
import { Segments } from '../../components/basics/Segments';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { useRecord, useValue } from '../../data/store';
import { Sheet } from '../../frame/Sheet';
import { SessionHead } from '../../sessions/SessionHead';
import { LandingKey } from '../landing/LandingKey';
import { landings } from '../landing/landings';
import { StoppedLanding } from '../landing/StoppedLandings';
import { useStanding } from '../landing/useStanding';
import { ComparisonMenu } from './ComparisonMenu';
import { useChanges } from './changeQueries';
import { allChanges } from './changes';
import { diffLayout } from './layout';
import { NotesFoot } from './NotesFoot';
import { Review } from './Review';

/** The Diff tab of a session. */
export function DiffStage({ session }: { session: Session }) {
  const query = useChanges(session);
  const layout = useValue(diffLayout);
  // The action offers the layout that is not on screen: while 'sides' is stored, it reads "Show
  // changes below each other" and sets 'unified'.
  const other = layout === 'sides' ? 'unified' : 'sides';
  useActions([
    {
      id: 'review.layout',
      label: other === 'sides' ? 'Show changes side by side' : 'Show changes below each other',
      run: () => diffLayout.set(other),
    },
  ]);
  // Stays undefined without data, so "not read yet" never passes for "nothing changed".
  const isEmpty = query.data && allChanges(query.data.groups).length === 0;
  // An error counts only beside an empty list. If a later reading fails while files are listed,
  // the Review stays, and notes can still be written on it.
  const isUnread = !query.data || (isEmpty && query.error); // the worktree may be gone since
  return (
    <Sheet
      head={
        <SessionHead session={session}>
          <Segments
            label="Layout"
            className="wide-only"
            options={[
              { id: 'unified', label: 'Unified' },
              { id: 'sides', label: 'Side by side' },
            ]}
            value={layout}
            onChange={diffLayout.set}
          />
          <ComparisonMenu session={session} />
          <LandingKey session={session} />
        </SessionHead>
      }
      foot={<NotesFoot session={session} />}
    >
      <StoppedLanding session={session} />
      {isUnread && <Placeholder what="The changes" query={query} />}
      {isEmpty && !isUnread && <NothingChanged session={session} />}
      {query.data && !isEmpty && <Review session={session} changes={query.data} />}
    </Sheet>
  );
}

function NothingChanged({ session }: { session: Session }) {
  const { hasLanded, target, agent } = useStanding(session);
  const isLanding = useRecord(landings, session.id)?.kind === 'landing';
  // hasLanded wins over the record, so a finished landing is not announced as still under way.
  if (isLanding && !hasLanded) return <Quiet title={`Landing on ${target}`} about="It takes a moment." />;
  return hasLanded ? (
    <Quiet title={`Everything is on ${target}`} about={`What ${agent} writes next appears here.`} />
  ) : (
    <Quiet title="Nothing has changed yet" about={`Changes appear here while ${agent} writes.`} />
  );
}
