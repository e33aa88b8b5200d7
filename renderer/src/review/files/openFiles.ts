import { Records } from '../../data/store';
import { goTo } from '../../frame/journey';

/** Which file of a session is open in its files, by the session's id. */
export const openFiles = new Records<string>();

export function openFile(sessionId: string, path: string): void {
  openFiles.set(sessionId, path);
  goTo({ view: 'session', item: sessionId, tab: 'files' });
}
