import type { Place } from '../frame/place';

/** All items share one screen, so going from one to the next keeps the list where it is. */
export const placeOfItem = (item: { id: string; project_id: number }): Place => ({
  view: 'inbox',
  tab: `${item.project_id}/${item.id}`,
});

/** The project may be another than the chosen one: somebody who waits there has called. */
export function itemAt({ tab = '' }: Place): { projectId?: number; itemId?: string } {
  const [, projectId, itemId] = /^(\d+)\/(.+)$/.exec(tab) ?? [];
  return projectId ? { projectId: Number(projectId), itemId } : {};
}
