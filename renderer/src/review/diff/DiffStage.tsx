import { z } from 'zod';
import type { Session } from '../../../../shared/types/session';
import { Segments } from '../../components/basics/Segments';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { remembered } from '../../data/remembered';
import { useValue } from '../../data/store';
import { Sheet } from '../../frame/Sheet';
import { SessionHead } from '../../sessions/SessionHead';
import { LandingKey } from '../landing/LandingKey';
import { StoppedLanding } from '../landing/StoppedLandings';
import { agentOf } from '../session';
import { ComparisonMenu } from './ComparisonMenu';
import { useChanges } from './changeQueries';
import { allChanges } from './changes';
import { NotesFoot } from './NotesFoot';
import { Review } from './Review';

const layout = remembered('diff layout', z.enum(['unified', 'sides']), 'unified');

/** The Diff tab of a session. */
export function DiffStage({ session }: { session: Session }) {
  const query = useChanges(session);
  const chosenLayout = useValue(layout);
  const isEmpty = query.data && allChanges(query.data.groups).length === 0;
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
            value={chosenLayout}
            onChange={layout.set}
          />
          <ComparisonMenu session={session} />
          <LandingKey />
        </SessionHead>
      }
      foot={<NotesFoot session={session} />}
    >
      <StoppedLanding session={session} />
      {!query.data && <Placeholder what="The changes" query={query} />}
      {isEmpty && (
        <Quiet
          title="Nothing has changed yet"
          about={`Changes appear here while ${agentOf(session)} writes.`}
        />
      )}
      {query.data && !isEmpty && (
        <Review session={session} changes={query.data} isSideBySide={chosenLayout === 'sides'} />
      )}
    </Sheet>
  );
}
