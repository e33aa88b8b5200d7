/*
 * Joins the file list of a session with the file that is open in it. The open path lives in the
 * shared openFiles record, so other parts of the app can set it, while open folders, search words
 * and the chosen folder are local. Rows come from the tree, or from the search as soon as there
 * are words, and both clicks and the j and k keys end in goTo.
 */
import { useState } from 'react';
import type { Session } from '../../../../shared/types/session';
import { useActions } from '../../actions/keyboard';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { useRecord } from '../../data/store';
import { Sheet } from '../../frame/Sheet';
import { SessionHead } from '../../sessions/SessionHead';
import { FileTree } from './FileTree';
import { useFoundFiles, useTree } from './fileQueries';
import { OpenFile } from './OpenFile';
import { openFiles } from './openFiles';
import { foldersOf, type TreeRow } from './tree';

/** The Files tab of a session: everything in its worktree, to look at. */
export function FilesStage({ session }: { session: Session }) {
  const openPath = useRecord(openFiles, session.id);
  const [openFolders, setOpenFolders] = useState<ReadonlySet<string>>(new Set());
  const [words, setWords] = useState('');
  const [folderPath, choose] = useState<string>();
  // A file that was opened from elsewhere shows where it lies.
  const [revealedPath, setRevealed] = useState<string>();
  // Sets state while rendering, which React answers by rendering again at once. Remembering the
  // path in revealedPath ends that loop, and it lets the person close a folder again without it
  // springing open. For a/b/c.ts the folders a and a/b are opened.
  if (openPath && openPath !== revealedPath) {
    setRevealed(openPath);
    setOpenFolders(new Set([...openFolders, ...foldersOf(openPath)]));
  }

  const tree = useTree(session, openFolders);
  const found = useFoundFiles(session, words.trim());
  const rows = words.trim() ? (found ?? []) : tree.rows;
  // A chosen folder goes before the open file. If neither is among the rows, nothing is current.
  const current = rows.find(({ path }) => path === (folderPath ?? openPath));

  // Choosing a file clears the folder, or the mark would stay on that folder.
  const goTo = ({ path, isDirectory }: TreeRow) => {
    choose(isDirectory ? path : undefined);
    if (!isDirectory) openFiles.set(session.id, path);
  };
  // Builds a new set each time, since React would not see a change inside the old one.
  const toggle = ({ path }: TreeRow) =>
    setOpenFolders((open) =>
      open.has(path) ? new Set([...open].filter((kept) => kept !== path)) : new Set(open).add(path),
    );
  // A folder ends the search, because only the tree shows what it holds. A file leaves the words
  // in place.
  const open = (row: TreeRow) => {
    goTo(row);
    if (!row.isDirectory) return;
    toggle(row);
    setWords('');
  };
  const move = (step: number) => {
    // With nothing current the index is -1, so j goes to row 0 and k looks for row -2 and does
    // nothing. Past either end it stays where it is.
    const next = rows[(current ? rows.indexOf(current) : -1) + step];
    if (next) goTo(next);
  };
  useActions([
    { id: 'files.next', label: 'Next file', keys: 'j', isOnlyKey: true, run: () => move(1) },
    { id: 'files.previous', label: 'The file before', keys: 'k', isOnlyKey: true, run: () => move(-1) },
  ]);

  return (
    <Sheet head={<SessionHead session={session} />}>
      {tree.query.data ? (
        <div className="split review">
          <FileTree rows={rows} currentPath={current?.path} onOpen={open} words={words} onSearch={setWords} />
          {openPath ? (
            <OpenFile key={openPath} session={session} path={openPath} />
          ) : (
            <Quiet title="Choose a file" about="Everything in the session's worktree is here to read." />
          )}
        </div>
      ) : (
        <Placeholder what="The files" query={tree.query} />
      )}
    </Sheet>
  );
}
