import { useEffect } from 'react';
import { queryClient } from '../../data/queryClient';
import { useValue, Value } from '../../data/store';
import { inWorker } from '../text/inWorker';
import { changedFileQuery, readDiff } from './changeQueries';
import type { Change, Changes } from './changes';
import { currentReview, updateReview, useReview } from './reviews';

/** What the changes look like now, by session and change, as far as somebody has marked their files as seen. */
const fingerprints = new Value<Readonly<Record<string, string>>>({});

/** Of a file that has no lines to read. */
const NO_LINES = 'none';

const keyOf = (sessionId: string, change: Change) => `${sessionId}:${change.id}`;

/** Whether the person has read a change as it is now. The mark goes as soon as its lines are others. */
export function useSeen(sessionId: string, changes: Changes | undefined): (change: Change) => boolean {
  const { seen } = useReview(sessionId);
  const current = useValue(fingerprints);
  useEffect(() => {
    if (!changes) return;
    const reading = new AbortController();
    compareAgain(sessionId, changes, reading.signal).catch(() => {}); // the next change compares again
    return () => reading.abort();
  }, [sessionId, changes]);
  return (change) => seen[change.path]?.includes(current[keyOf(sessionId, change)] ?? '') ?? false;
}

export async function markSeen(sessionId: string, change: Change, changes: Changes): Promise<void> {
  const file = await queryClient.fetchQuery(changedFileQuery(sessionId, change, changes));
  const fingerprint = file?.fingerprint ?? NO_LINES;
  fingerprints.update((all) => ({ ...all, [keyOf(sessionId, change)]: fingerprint }));
  updateReview(sessionId, ({ seen, ...review }) => ({
    ...review,
    seen: { ...seen, [change.path]: [...(seen[change.path] ?? []), fingerprint] },
  }));
}

export function markUnseen(sessionId: string, change: Change): void {
  const current = fingerprints.get()[keyOf(sessionId, change)];
  updateReview(sessionId, ({ seen: { [change.path]: known = [], ...seen }, ...review }) => {
    const rest = known.filter((fingerprint) => fingerprint !== current);
    return { ...review, seen: rest.length > 0 ? { ...seen, [change.path]: rest } : seen };
  });
}

/** One question for each group that has marked files. */
async function compareAgain(
  sessionId: string,
  { groups, base }: Changes,
  signal: AbortSignal,
): Promise<void> {
  const { seen } = currentReview(sessionId);
  for (const { scope, changes } of groups) {
    const marked = changes.filter(({ path }) => seen[path]);
    if (marked.length === 0) continue;
    const paths = marked.map(({ path }) => path);
    const byPath = await inWorker('fingerprintsOf', await readDiff(sessionId, scope, paths, base));
    if (signal.aborted) return;
    const found = marked.map((change) => [keyOf(sessionId, change), byPath.get(change.path) ?? NO_LINES]);
    fingerprints.update((all) => ({ ...all, ...Object.fromEntries(found) }));
  }
}
