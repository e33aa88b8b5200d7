/*
 * Shows one session, found by the id in the place. Until the session list has loaded an empty
 * frame stands there, and an id that the loaded list lacks gets a notice. For a session that is
 * found, its tabs, its chats and the actions for keyboard and add menu are gathered on each
 * render. Choosing a tab changes the place, from which the open tab is worked out again, so no
 * copy of it is kept here.
 */
import { Plus } from 'lucide-react';
import { useContext, useEffect } from 'react';
import type { Session } from '../../../shared/types/session';
import { useActions } from '../actions/keyboard';
import { firstChat } from '../chat/sending';
import { Placeholder } from '../components/states/Placeholder';
import { Quiet } from '../components/states/Quiet';
import { requests } from '../data/requests';
import { PaceContext } from '../data/store';
import { FeaturesContext } from '../frame/FeaturesContext';
import { goTo } from '../frame/journey';
import type { Place } from '../frame/place';
import { Sheet } from '../frame/Sheet';
import { TabbedSheets } from '../frame/TabbedSheets';
import { ActionMenu } from '../overlays/ActionMenu';
import { attempt } from '../overlays/toastMessages';
import { chooseProject, useProject } from '../projects/projects';
import { SessionHead } from './SessionHead';
import {
  chatAction,
  DIFF_TAB,
  reviewAction,
  runScriptAction,
  sessionActions,
  tabActions,
} from './sessionActions';
import { useSessions } from './sessionStore';
import { useChats } from './useChats';
import { useSeen } from './useSeen';
import { useSessionTabs } from './useSessionTabs';

export function SessionStage({ place }: { place: Place }) {
  const sessions = useSessions();
  const session = sessions?.find(({ id }) => id === place.item);
  if (session) return <OpenSession session={session} place={place} />;
  // Undefined means that the list has not arrived. An empty list goes on to the notice below,
  // since there the session really is missing.
  if (!sessions) {
    return (
      <>
        <div className="tabs" />
        <Sheet>{null}</Sheet>
      </>
    );
  }
  return (
    <Sheet>
      <Quiet title="This session is gone" about="It was dismissed. Its branch is still in the project." />
    </Sheet>
  );
}

function OpenSession({ session, place }: { session: Session; place: Place }) {
  const { tabs, open } = useSessionTabs(session, place.tab);
  const { chats, query } = useChats(session.id);
  const panels = query.data ?? [];
  useSeen(
    session,
    panels.find(({ id }) => id === open?.id),
  );
  // Somebody may have come here from another project.
  const isVisible = useContext(PaceContext) === 'frame';
  // Only a stage at the 'frame' pace may switch the project; any other leaves the choice alone.
  useEffect(() => {
    if (isVisible) chooseProject(session.projectId);
  }, [isVisible, session.projectId]);

  // Before the query answers, a session with chats could look as if it had none, and would be
  // given another. So undefined data does not count as a lack.
  const lacksChat = query.data !== undefined && chats.length === 0;
  useEffect(() => {
    if (lacksChat) void attempt(() => firstChat(session.id));
  }, [lacksChat, session.id]);

  // The project can be undefined, and its run action is then left out. The useContext call within
  // the list still runs on every render, as hooks require.
  const project = useProject(session.projectId);
  const additions = [
    ...tabActions(session),
    ...useContext(FeaturesContext).flatMap(({ newSessionTabs }) => newSessionTabs?.(session) ?? []),
    ...(project ? [runScriptAction(session, project)] : []),
  ];
  // In the diff its keys land the session.
  const review = open?.id === DIFF_TAB ? [] : [reviewAction(session)];
  const isInChat = chats.some(({ id }) => id === open?.id);
  useActions([
    ...(isInChat ? [] : [chatAction(session)]),
    ...review,
    ...additions,
    ...sessionActions(session),
  ]);
  return (
    <TabbedSheets
      label="Session"
      tabs={tabs}
      areMoreToCome={query.isPending}
      open={open}
      onOpen={(tab) => {
        goTo({ ...place, tab });
        // Tabs such as the diff are no panels, so only an id found among the panels is reported as
        // active. The move to the tab does not wait for the answer.
        if (panels.some(({ id }) => id === tab)) void requests.panels.setActive(session.id, tab);
      }}
      adder={<ActionMenu label="Add a tab" icon={Plus} align="start" actions={additions} />}
    >
      <Sheet head={<SessionHead session={session} />}>
        <Placeholder of="chat" what="The session" query={query} />
      </Sheet>
    </TabbedSheets>
  );
}
