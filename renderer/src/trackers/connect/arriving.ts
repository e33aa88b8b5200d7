import {
  type ReconcileRow,
  type SelectionMode,
  type StateMapping,
  TRACKER_PROVIDERS,
  type TrackerIssueHead,
} from '../../../../shared/types/trackerSync';

/** Which issues come here. */
export interface Chosen {
  mode: SelectionMode;
  /** People, or issues. */
  ids: ReadonlySet<string>;
}

export const EVERY_ISSUE: Chosen = { mode: 'all', ids: new Set() };

export const selectionOf = ({ mode, ids }: Chosen) => ({
  selectionMode: mode,
  selectionJson:
    mode === 'all' ? null : JSON.stringify({ [mode === 'assignee' ? 'assigneeIds' : 'issueIds']: [...ids] }),
});

/** What would come here with the first sync. */
export const arriving = (
  issues: readonly TrackerIssueHead[],
  { mode, ids }: Chosen,
  targets: StateMapping,
): TrackerIssueHead[] =>
  issues.filter(({ externalId, assignee, stateId }) => {
    const target = targets[stateId] ?? 'idea';
    if (target === 'dont' || target === 'indev') return false;
    if (mode === 'all') return true;
    return ids.has(mode === 'assignee' ? (assignee?.id ?? '') : externalId);
  });

export const countBy = <Item>(items: readonly Item[], keyOf: (item: Item) => string): Map<string, number> => {
  const counts = new Map<string, number>();
  for (const item of items) counts.set(keyOf(item), (counts.get(keyOf(item)) ?? 0) + 1);
  return counts;
};

/** An issue that looks like something that is here already. */
export interface Pair {
  row: ReconcileRow;
  issue: TrackerIssueHead;
  isSame: boolean;
}

/** An issue is one thing at most, so only the first that looks like it is proposed. */
export function pairUp(rows: readonly ReconcileRow[], issues: readonly TrackerIssueHead[]): Pair[] {
  const byId = new Map(issues.map((issue) => [issue.externalId, issue]));
  const taken = new Set<string>();
  return rows.flatMap((row) => {
    const issue = byId.get(row.suggestedExternalId ?? '');
    if (!issue) return [];
    const isSame = !taken.has(issue.externalId);
    taken.add(issue.externalId);
    return [{ row, issue, isSame }];
  });
}

export const decide = (pairs: readonly Pair[], { row, issue }: Pair, isSame: boolean): Pair[] =>
  pairs.map((pair) => {
    if (pair.row.entityId === row.entityId) return { ...pair, isSame };
    return isSame && pair.issue.externalId === issue.externalId ? { ...pair, isSame: false } : pair;
  });

/** A failure of the tracker begins with its name in brackets. */
export const withoutOrigin = (reason: string): string => {
  const origin = TRACKER_PROVIDERS.map((provider) => `[${provider}] `).find((one) => reason.startsWith(one));
  return origin ? `The tracker did not answer as it should: ${reason.slice(origin.length)}` : reason;
};
