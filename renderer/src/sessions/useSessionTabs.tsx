import { type ReactNode, useContext } from 'react';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { requests } from '../data/requests';
import type { Feature } from '../features';
import { ArrangementContext } from '../frame/ArrangementContext';
import { FeaturesContext } from '../frame/FeaturesContext';
import type { SheetTab } from '../frame/TabbedSheets';
import { attempt } from '../overlays/toastMessages';
import { PanelSheet } from './PanelSheet';
import { CHAT_TAB, useChats } from './useChats';

interface SessionTabs {
  /** Chats, what other features show, terminals, logs. A chat with a place of its own is not among them. */
  tabs: readonly SheetTab[];
  open: SheetTab | undefined;
  /** What is said beside them, where that is none of the session's chats. */
  chat: ReactNode;
}

const showsNothing: NonNullable<Feature['useSessionTabs']> = () => [];

/** The tabs of a session, with the one open that `wanted` names, or else the panel that was open last. */
export function useSessionTabs(session: Session, wanted: string | undefined): SessionTabs {
  const { chats, chat, query } = useChats(session.id, wanted);
  // Features stay the same for as long as the page lives, and so does the order of their hooks.
  const shown = useContext(FeaturesContext).map(({ useSessionTabs: useTabs = showsNothing }) =>
    useTabs(session),
  );
  const isPaneOpen = useContext(ArrangementContext).chat !== undefined;
  const panels = query.data ?? [];
  const tabsFor = (type: ToolPanel['type']) =>
    panels
      .filter((panel) => panel.type === type)
      .map((panel) => tabOf(panel, session, panel.metadata.permanent || panel.id === chats[0]?.id));
  const ofFeatures = shown.flatMap((ofFeature) => ofFeature ?? []);
  const first = ofFeatures.find(({ isFirst }) => isFirst);
  const beside = first?.chat;
  const isChatBeside = isPaneOpen && !beside;
  const tabs = [
    ...(first ? [first] : []),
    ...(isChatBeside ? [] : tabsFor('claude')),
    ...ofFeatures.filter((tab) => tab !== first),
    ...tabsFor('terminal'),
    ...tabsFor('logs'),
  ];

  const asked = wanted === CHAT_TAB ? chat?.id : wanted;
  const named = tabs.find(({ id }) => id === asked);
  const mayCome = asked !== undefined && shown.includes(undefined);
  // Until the chat of a new session is there, no other tab takes its place.
  if (named || mayCome) return { tabs, open: named, chat: beside };
  if (first || chats.length === 0) return { tabs, open: first, chat: beside };
  const last = panels.find(({ state }) => state.isActive)?.id;
  return { tabs, open: tabs.find(({ id }) => id === last) ?? tabs[0], chat: beside };
}

const tabOf = (panel: ToolPanel, session: Session, stays: boolean | undefined): SheetTab => ({
  id: panel.id,
  name: panel.title,
  isUnseen: panel.state.customState.hasUnviewedContent === true,
  close: stays ? undefined : () => attempt(() => requests.panels.delete(panel.id)),
  sheet: <PanelSheet session={session} panel={panel} />,
});
