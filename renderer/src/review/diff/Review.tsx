/*
 * Joins the file list to the file being read and holds what both need: the filter words, the open
 * change and the seen marks. Only the path and id of the open file are stored, per session, and
 * the change itself is looked up anew in the filtered list on each render. Clicks, Enter in the
 * filter and the j and k keys all end in openChange, which writes that record.
 */
import { useEffect, useState } from 'react';
import type { Session } from '../../../../shared/types/session';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { Quiet } from '../../components/states/Quiet';
import { queryClient } from '../../data/queryClient';
import { useRecord } from '../../data/store';
import { attempt } from '../../overlays/toastMessages';
import { changedFileQuery } from './changeQueries';
import { allChanges, type Change, type Changes, filterChanges } from './changes';
import { FileList } from './FileList';
import { OpenChange } from './OpenChange';
import { openChanges } from './openChanges';
import { markSeen, markUnseen, useSeen } from './seen';

interface ReviewProps {
  session: Session;
  changes: Changes;
}

/** The changed files, and the one that is being read. */
export function Review({ session, changes }: ReviewProps) {
  const [words, filterBy] = useState('');
  const groups = filterChanges(changes.groups, words);
  const shown = allChanges(groups);
  // Looked up among the filtered files. If the filter hides the recorded file, the first match is
  // shown, but the record stays, so clearing the filter leads back to it.
  const open = findOpen(shown, useRecord(openChanges, session.id));
  const isSeen = useSeen(session.id, changes);

  const openChange = ({ id, path }: Change) => openChanges.set(session.id, { id, path });
  const move = (step: number) => {
    // Past either end the index finds nothing and the open file stays: with three files and the
    // last one open, 2 + 1 gives shown[3], which is undefined.
    const next = shown[(open ? shown.indexOf(open) : -1) + step];
    if (next) openChange(next);
  };
  const toggleSeen = (change: Change) =>
    isSeen(change) ? markUnseen(session.id, change) : attempt(() => markSeen(session.id, change, changes));

  // The next file is there before somebody asks for it.
  const next = open && shown[shown.indexOf(open) + 1];
  // Uses the same query as OpenChange, so moving on finds the text in the cache. Files set aside
  // are skipped, since their text may never be asked for.
  useEffect(() => {
    if (next && !next.setAside) void queryClient.prefetchQuery(changedFileQuery(session.id, next, changes));
  }, [session.id, next, changes]);

  const seen: Action = {
    id: 'review.seen',
    label: open && isSeen(open) ? 'Mark unseen' : 'Mark seen',
    keys: 'v',
    run: () => open && toggleSeen(open),
  };
  useActions([
    seen,
    { id: 'review.next', label: 'Next file', keys: 'j', isOnlyKey: true, run: () => move(1) },
    { id: 'review.previous', label: 'The file before', keys: 'k', isOnlyKey: true, run: () => move(-1) },
  ]);

  return (
    <div className="split review">
      <FileList
        groups={groups}
        changes={allChanges(changes.groups)}
        open={open}
        isSeen={isSeen}
        onOpen={openChange}
        onSeen={toggleSeen}
        words={words}
        onFilter={filterBy}
      />
      {open ? (
        <OpenChange session={session} change={open} changes={changes} seen={seen} />
      ) : (
        <Quiet title="No file is called that" />
      )}
    </div>
  );
}

/** A file that was staged or committed meanwhile is still the one that the person reads. */
function findOpen(shown: readonly Change[], opened: Partial<Change> | undefined) {
  // The id holds the group, so "unstaged:a.ts" is gone once the file is staged, and its path then
  // finds "staged:a.ts". A record from showChange has a path alone and goes straight to that
  // second step.
  return (
    shown.find(({ id }) => id === opened?.id) ?? shown.find(({ path }) => path === opened?.path) ?? shown[0]
  );
}
