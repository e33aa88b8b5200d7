import { useQuery } from '@tanstack/react-query';
import { useContext } from 'react';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { isTerminalChat } from '../chat/panelState';
import { planOf } from '../chat/plan';
import { transcriptOf, useTranscript } from '../chat/useTranscript';
import { Counts } from '../components/basics/Counts';
import { Line } from '../components/basics/Line';
import { counted } from '../components/words';
import { mainProcess } from '../data/mainProcess';
import { ArrangementContext } from '../frame/ArrangementContext';
import type { Place } from '../frame/place';
import { useChanges } from '../review/diff/changeQueries';
import { totalOf } from '../review/diff/changes';
import { showChange } from '../review/diff/openChanges';
import { isBusy } from './railGroups';
import { useSession } from './sessionStore';
import { useChats } from './useChats';
import { useSessionTabs } from './useSessionTabs';

/** What is known about the session, or what belongs to its open tab. */
export function SessionAside({ place }: { place: Place }) {
  const session = useSession(place.item);
  return session && <BesideTab session={session} tab={place.tab} />;
}

function BesideTab({ session, tab }: { session: Session; tab: string | undefined }) {
  const { open } = useSessionTabs(session, tab);
  const { chat } = useChats(session.id, tab);
  const isChatBeside = useContext(ArrangementContext).chat !== undefined;
  const plan = chat && !isTerminalChat(chat, session) && <Plan key={chat.id} chat={chat} />;
  if (!open?.aside) {
    return (
      <>
        {plan}
        <ChangedFiles session={session} />
        <Cost session={session} />
        <p className="dim only">The plan, the changes and the cost of this session come here.</p>
      </>
    );
  }
  return (
    <>
      {open.aside}
      {isChatBeside && plan}
    </>
  );
}

const MARKS = { done: 'done', current: 'run', open: 'wait' } as const;

function Plan({ chat }: { chat: ToolPanel }) {
  useTranscript(chat.id); // draws anew when the agent goes on
  const steps = planOf(transcriptOf(chat.id).calls());
  if (steps.length === 0) return null;
  const done = steps.filter(({ state }) => state === 'done').length;
  return (
    <section>
      <h2 className="h4">
        Plan{' '}
        <span className="grow">
          {done} of {steps.length}
        </span>
      </h2>
      {steps.map(({ id, text, state }) => (
        <Line key={id} mark={MARKS[state]} isOver={state === 'done'} isCurrent={state === 'current'}>
          {text}
        </Line>
      ))}
    </section>
  );
}

function ChangedFiles({ session }: { session: Session }) {
  const { data: changes } = useChanges(session);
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

const SHOWN_FILES = 12;

const READ_AGAIN_MS = 10_000;

function Cost({ session }: { session: Session }) {
  const sessionId = session.id;
  const { data } = useQuery({
    queryKey: ['statistics', sessionId, session.status],
    queryFn: () => mainProcess.sessions.getStatistics.query({ sessionId }),
    refetchInterval: isBusy(session) && READ_AGAIN_MS,
    placeholderData: (before) => before,
  });
  if (!data) return null;
  const { input, output, cacheRead, cacheCreation } = data.tokens;
  const read = input + cacheRead + cacheCreation;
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

const inThousands = (count: number): string =>
  new Intl.NumberFormat('en', { notation: 'compact', maximumSignificantDigits: 3 })
    .format(count)
    .toLowerCase();
