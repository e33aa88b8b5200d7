import { Plus } from 'lucide-react';
import { useContext, useEffect, useState } from 'react';
import type { Session } from '../../../shared/types/session';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { useActions } from '../actions/keyboard';
import { Chat } from '../chat/Chat';
import { isTerminalChat } from '../chat/panelState';
import { firstChat } from '../chat/sending';
import { Tabs } from '../components/basics/Tabs';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { requests } from '../data/requests';
import { PaceContext } from '../data/store';
import { goTo } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet } from '../frame/Sheet';
import { ActionMenu } from '../overlays/ActionMenu';
import { attempt } from '../overlays/toastMessages';
import { chooseProject, useProject } from '../projects/projects';
import { AgentTerminalSheet } from '../terminals/AgentTerminalSheet';
import { LogsSheet } from '../terminals/LogsSheet';
import { TerminalSheet } from '../terminals/TerminalSheet';
import { GitFacts } from './GitFacts';
import { SessionHead } from './SessionHead';
import { runScriptAction, sessionActions, tabActions } from './sessionActions';
import { useSessions } from './sessionStore';
import type { OpenTab } from './tabs';
import { useSeen } from './useSeen';
import { useSessionTabs } from './useSessionTabs';

export function SessionStage({ place }: { place: Place }) {
  const sessions = useSessions();
  const session = sessions?.find(({ id }) => id === place.item);
  if (session) return <OpenSession session={session} place={place} />;
  return (
    <Sheet>
      {sessions && (
        <Quiet title="This session is gone" about="It was dismissed. Its branch is still in the project." />
      )}
    </Sheet>
  );
}

function OpenSession({ session, place }: { session: Session; place: Place }) {
  const { tabs, open, chats, query } = useSessionTabs(session.id, place.tab);
  const openPanel = open && 'panel' in open ? open.panel : undefined;
  useSeen(session, openPanel);
  // Somebody may have come here from another project.
  const isVisible = useContext(PaceContext) === 'frame';
  useEffect(() => {
    if (isVisible) chooseProject(session.projectId);
  }, [isVisible, session.projectId]);

  const lacksChat = query.data !== undefined && chats.length === 0;
  useEffect(() => {
    if (lacksChat) void attempt(() => firstChat(session.id));
  }, [lacksChat, session.id]);

  const actions = sessionActions(session, openPanel, openPanel?.id === chats[0]?.id);
  const project = useProject(session.projectId);
  const additions = [...tabActions(session), ...(project ? [runScriptAction(project)] : [])];
  const goToTab = (tab: string) => {
    goTo({ view: 'session', item: session.id, tab });
    if (tabs.some((candidate) => candidate.id === tab && 'panel' in candidate)) {
      void requests.panels.setActive(session.id, tab);
    }
  };
  const review = reviewAction(session);
  const moves = tabs
    .filter(({ id }) => id !== open?.id)
    .map(({ id, name }) => ({ id: `session.tab.${id}`, label: `Go to ${name}`, run: () => goToTab(id) }));
  // In the diff its keys land the session. Whoever looks for a chat wants this one before a new one.
  useActions([...(open?.id === DIFF_TAB ? [] : [review]), ...moves, ...additions, ...actions]);
  return (
    <>
      <Tabs
        label="Session"
        tabs={tabs.map((tab) => ({
          id: tab.id,
          name: tab.name,
          note: 'view' in tab && tab.view.Note && <tab.view.Note session={session} />,
          isUnseen: 'panel' in tab && tab.panel.state.customState.hasUnviewedContent === true,
        }))}
        openId={open?.id ?? ''}
        onOpen={goToTab}
        adder={<ActionMenu label="Add a tab" icon={Plus} actions={additions} />}
      />
      {open ? (
        <KeptSheets session={session} tabs={tabs} open={open} review={review} actions={actions} />
      ) : (
        <Sheet head={<SessionHead session={session} />}>
          <Placeholder of="chat" what="The session" query={query} />
        </Sheet>
      )}
    </>
  );
}

const DIFF_TAB = 'diff';

const reviewAction = ({ id: item }: Session): Action => ({
  id: 'session.review',
  label: 'Review and land',
  keys: 'mod+shift+l',
  run: () => goTo({ view: 'session', item, tab: DIFF_TAB }),
});

interface SheetProps {
  session: Session;
  review: Action;
  actions: readonly Action[];
}

interface SheetsProps extends SheetProps {
  tabs: readonly OpenTab[];
  open: OpenTab;
}

/** Tabs that were open once keep their scroll places and terminals. */
function KeptSheets({ tabs, open, ...sheet }: SheetsProps) {
  const pace = useContext(PaceContext);
  const [visited, setVisited] = useState<ReadonlySet<string>>(new Set([open.id]));
  if (!visited.has(open.id)) setVisited(new Set(visited).add(open.id));
  return tabs
    .filter(({ id }) => visited.has(id))
    .map((tab) => (
      <PaceContext key={tab.id} value={tab.id === open.id ? pace : 'slow'}>
        <div className="screen" role="tabpanel" aria-label={tab.name} hidden={tab.id !== open.id}>
          <TabSheet tab={tab} {...sheet} />
        </div>
      </PaceContext>
    ));
}

function TabSheet({ session, tab, review, actions }: SheetProps & { tab: OpenTab }) {
  if ('view' in tab) return <tab.view.Stage session={session} />;
  const { panel } = tab;
  if (panel.type === 'terminal') return <TerminalSheet session={session} panel={panel} />;
  if (panel.type === 'logs') return <LogsSheet session={session} panel={panel} />;
  const head = (
    <SessionHead session={session}>
      <GitFacts sessionId={session.id} />
      <ActionButton action={review} isSmall />
      <ActionMenu label="More" actions={actions} />
    </SessionHead>
  );
  return isTerminalChat(panel, session) ? (
    <AgentTerminalSheet session={session} panel={panel} head={head} />
  ) : (
    <Sheet head={head}>
      <Chat session={session} panel={panel} />
    </Sheet>
  );
}
