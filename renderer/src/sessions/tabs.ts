import type { ToolPanel } from '../../../shared/types/panels';
import type { SessionTab } from '../features';

/** What a tab of a session shows: one of its panels, or a view of it that another feature brings. */
export type OpenTab = { id: string; name: string } & ({ panel: ToolPanel } | { view: SessionTab });

/** Names the conversation in a place, whichever chat that is. */
export const CHAT_TAB = 'chat';

/** Chats first, then what other features show, then terminals and logs. */
export function tabsOf(panels: readonly ToolPanel[], views: readonly SessionTab[]): OpenTab[] {
  const shown = (types: readonly ToolPanel['type'][]) =>
    panels
      .filter(({ type }) => types.includes(type))
      .map((panel) => ({ id: panel.id, name: panel.title, panel }));
  return [
    ...shown(['claude']),
    ...views.map((view) => ({ id: view.id, name: view.name, view })),
    ...shown(['terminal']),
    ...shown(['logs']),
  ];
}

/** The asked for tab; else the one that was open last. */
export function chooseTab(tabs: readonly OpenTab[], wanted: string | undefined): OpenTab | undefined {
  return (
    tabs.find(({ id }) => id === wanted) ??
    tabs.find((tab) => 'panel' in tab && tab.panel.state.isActive) ??
    tabs[0]
  );
}
