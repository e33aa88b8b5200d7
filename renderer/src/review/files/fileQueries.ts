/*
 * Reads folders, search results and single files from the main process and shapes them for the
 * Files tab. Folder and file queries carry the reading number of the session's changes in their
 * keys, so a new number makes them read again while earlier answers stay visible. The search has
 * no such number and depends on the session and words alone.
 */
import { keepPreviousData, queryOptions, useQueries, useQuery } from '@tanstack/react-query';
import type { Session } from '../../../../shared/types/session';
import type { RunFileEntry } from '../../../../shared/types/sessionFiles';
import { mainProcess, queries } from '../../data/mainProcess';
import { useChanges } from '../diff/changeQueries';
import { inWorker } from '../text/inWorker';
import { foundRow, ROOT, type TreeRow, treeRows } from './tree';

/** Another number whenever something in the worktree has changed. */
const useReading = (session: Session): number | undefined => useChanges(session).data?.reading;

/** What the open folders hold. Undefined until the first of them is read. */
export function useTree(session: Session, openFolders: ReadonlySet<string>) {
  const reading = useReading(session);
  // The root must stay first: combine takes answers[0] as the query that stands for the whole
  // tree.
  const folders = [ROOT, ...openFolders];
  return useQueries({
    queries: folders.map((path) => ({
      queryKey: ['folder', session.id, path, reading],
      queryFn: () => mainProcess.files.list.query({ sessionId: session.id, path }),
      placeholderData: keepPreviousData,
    })),
    combine: (answers) => {
      const listings = new Map<string, readonly RunFileEntry[]>();
      // Answers come in the order of the queries, so the index finds the folder again. One that is
      // not read yet is left out, and treeRows shows it open with nothing in it.
      answers.forEach(({ data }, index) => data && listings.set(folders[index]!, data));
      return { query: answers[0]!, rows: treeRows(listings, openFolders) };
    },
  });
}

/** Files and folders whose path holds the words. */
export function useFoundFiles({ id: sessionId }: Session, words: string): TreeRow[] | undefined {
  return useQuery({
    ...queries.workspaceFiles.search.queryOptions({ sessionId, query: words }),
    enabled: words !== '',
    placeholderData: keepPreviousData,
    select: ({ files }) => files.map(foundRow),
  }).data;
}

export function useFile(session: Session, path: string) {
  const reading = useReading(session);
  return useQuery({
    ...queryOptions({
      queryKey: ['file', session.id, path, reading],
      // Lining up happens in the worker, away from the page. Content of null skips it and stays
      // null, while an empty file is still lined up.
      queryFn: async () => {
        const { content, ...file } = await mainProcess.files.read.query({ sessionId: session.id, path });
        return { ...file, lined: content === null ? null : await inWorker('lineUpText', content, path) };
      },
      structuralSharing: false,
      gcTime: 60_000,
    }),
    // Place 2 of the key is the path. Earlier data may stand in only for the same file, or one
    // file's lines would show under another's name.
    placeholderData: (before, query) => (query?.queryKey[2] === path ? before : undefined),
  });
}
