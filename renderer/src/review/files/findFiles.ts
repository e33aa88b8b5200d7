/*
 * Offers files of the open session as findings for the palette, each with an action that opens it
 * in the Files tab.
 */
import { FileCode } from 'lucide-react';
import { mainProcess } from '../../data/mainProcess';
import { journey } from '../../frame/journey';
import type { Finding } from '../../overlays/palette/findings';
import { openFile } from './openFiles';
import { foundRow } from './tree';

/** Files of the session that is open, by a part of their path. */
export async function findFiles(words: string): Promise<readonly Finding[]> {
  // Anywhere but in a session, or without words, it answers with nothing and asks the main process
  // nothing.
  const { view, item: sessionId } = journey.get().current ?? {};
  if (view !== 'session' || !sessionId || !words) return [];
  const { files } = await mainProcess.workspaceFiles.search.query({ sessionId, query: words });
  return files
    .filter(({ isDirectory }) => !isDirectory)
    .map(foundRow)
    .map(({ path, name, folder }) => ({
      id: `file:${path}`,
      icon: FileCode,
      title: name,
      about: folder,
      // Keeps the session that was searched, even if another one is open by the time this runs.
      open: () => openFile(sessionId, path),
    }));
}
