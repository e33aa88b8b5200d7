import { Records } from '../../data/store';
import { goTo } from '../../frame/journey';
import type { Change } from './changes';

/** The change that is open in each session. The same file may stand in another group by now. */
export const openChanges = new Records<Partial<Pick<Change, 'id'>> & Pick<Change, 'path'>>();

export function showChange(sessionId: string, path: string): void {
  openChanges.set(sessionId, { path });
  goTo({ view: 'session', item: sessionId, tab: 'diff' });
}
