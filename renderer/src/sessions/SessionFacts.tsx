/*
 * Sums up what a session has done to files and how many tokens it took. The two parts read their
 * own data, and either draws nothing while it has nothing to tell. Files lead on to their change
 * in the review; tokens are asked for again and again while the session is busy.
 */
import { useQuery } from '@tanstack/react-query';
import type { Session } from '../../../shared/types/session';
import { Counts } from '../components/basics/Counts';
import { Line } from '../components/basics/Line';
import { counted, inThousands } from '../components/words';
import { mainProcess } from '../data/mainProcess';
import { useChanges } from '../review/diff/changeQueries';
import { totalOf } from '../review/diff/changes';
import { showChange } from '../review/diff/openChanges';
import { isBusy } from './railGroups';

/** What a session has changed and used, whoever works in it. */
export function SessionFacts({ session }: { session: Session }) {
  return (
    <>
      <ChangedFiles session={session} />
      <Cost session={session} />
      <p className="dim only">The plan, the changes and the cost of this session come here.</p>
    </>
  );
}

function ChangedFiles({ session }: { session: Session }) {
  const { data: changes } = useChanges(session);
  // Files are flattened out of their groups for the list, while the totals are taken from the
  // groups themselves.
  const files = changes?.groups.flatMap((group) => group.changes) ?? [];
  if (!changes || files.length === 0) return null;
  const { additions, deletions } = totalOf(changes.groups);
  return (
    <section>
      <h2 className="h4">
        Changes <span className="grow">{counted(files.length, 'file')}</span>
        <span>
          <Counts added={additions} removed={deletions} />
        </span>
      </h2>
      {files.slice(0, SHOWN_FILES).map((file) => (
        <button
          key={file.id}
          type="button"
          className="line-link"
          title={file.path}
          onClick={() => showChange(session.id, file.path)}
        >
          <Line meta={<Counts added={file.additions} removed={file.deletions} />}>{file.name}</Line>
        </button>
      ))}
      {files.length > SHOWN_FILES && <p className="dim">and {files.length - SHOWN_FILES} more</p>}
    </section>
  );
}

/**
 * Of 15 files 12 are listed, and the line below says "and 3 more"; the count in the heading stays
 * 15.
 */
const SHOWN_FILES = 12;

const READ_AGAIN_MS = 10_000;

function Cost({ session }: { session: Session }) {
  const sessionId = session.id;
  const { data } = useQuery({
    queryKey: ['tokens', sessionId, isBusy(session)],
    queryFn: () => mainProcess.sessions.getTokens.query({ sessionId }),
    refetchInterval: isBusy(session) && READ_AGAIN_MS,
    // The changed key would otherwise leave no data for a moment, and the block would vanish and
    // come back.
    placeholderData: (before) => before,
  });
  if (!data) return null;
  const { input, output, cacheRead, cacheCreation } = data;
  // Cached tokens are counted apart from the input, so all three make up what was read. With 200
  // input, 700 from the cache and 100 written to it, 1000 were read and 70% of them cached; 500 of
  // output make 1500 tokens in all.
  const read = input + cacheRead + cacheCreation;
  // Leaves out the block for a session that has used nothing yet. One with output alone is shown,
  // but without a share, as that would divide by zero.
  if (read + output === 0) return null;
  return (
    <section>
      <h2 className="h4">Cost</h2>
      <dl className="kv">
        <dt>Tokens</dt>
        <dd>
          {inThousands(read + output)}
          {read > 0 && `, ${Math.round((cacheRead / read) * 100)}% cached`}
        </dd>
      </dl>
    </section>
  );
}
