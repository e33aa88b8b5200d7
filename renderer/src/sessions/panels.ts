/*
 * Reads the panels of a session and keeps the cached list current. Pushed events become small
 * changes, which applyChange folds into the list without reading it again.
 */
import { queryOptions } from '@tanstack/react-query';
import type { ToolPanel } from '../../../shared/types/panels';
import { fromPush } from '../data/liveFeed';
import { queryClient } from '../data/queryClient';
import { pushes, requests } from '../data/requests';
import { useLiveQuery } from '../data/useLiveQuery';

type Change = { shown: ToolPanel } | { deletedId: string };

const panelsQuery = (sessionId: string) =>
  queryOptions({
    queryKey: ['panels', sessionId],
    queryFn: () => requests.panels.list(sessionId),
  });

/** The tabs that a session keeps: its chats, terminals and logs. */
export const usePanels = (sessionId: string) =>
  useLiveQuery(panelsQuery(sessionId), hearOfPanels(sessionId), applyChange);

/** Read anew when nobody shows them. */
export const readPanels = (sessionId: string): Promise<ToolPanel[]> =>
  queryClient.fetchQuery(panelsQuery(sessionId));

const hearOfPanels = (sessionId: string) =>
  fromPush<Change>((tell) => {
    const { panels } = pushes;
    // Pushes tell of panels in any session, so those of others are dropped here. A deletion brings
    // only an id and passes unfiltered; an id that is not listed removes nothing.
    const show = (panel: ToolPanel) => panel.sessionId === sessionId && tell({ shown: panel });
    return [
      panels.onCreated(show),
      panels.onUpdated(show),
      panels.onDeleted(({ panelId }) => tell({ deletedId: panelId })),
    ];
  });

function applyChange(panels: ToolPanel[], change: Change): ToolPanel[] {
  if ('deletedId' in change) return panels.filter(({ id }) => id !== change.deletedId);
  const { shown } = change;
  // A panel already listed is replaced where it stands, so a repeated push makes no duplicate. A
  // new one goes to the end.
  return panels.some(({ id }) => id === shown.id)
    ? panels.map((panel) => (panel.id === shown.id ? shown : panel))
    : [...panels, shown];
}
