import type { ExecutionDiffStats } from '../database';

export interface ExecutionDiffTotals {
  totalFilesChanged: number;
  totalLinesAdded: number;
  totalLinesDeleted: number;
  filesModified: Set<string>;
}

/**
 * What the turns of a session changed together. Turns that started at the same commit repeat each other: each holds
 * everything since that commit, so only the last of them counts.
 */
export function aggregateExecutionDiffTotals(rows: readonly ExecutionDiffStats[]): ExecutionDiffTotals {
  const counted = rows.filter((row, index) => {
    const next = rows[index + 1];
    return !next || next.before_commit_hash !== row.before_commit_hash;
  });
  const sum = (count: (row: ExecutionDiffStats) => number) =>
    counted.reduce((total, row) => total + count(row), 0);
  return {
    totalFilesChanged: sum((row) => row.stats_files_changed),
    totalLinesAdded: sum((row) => row.stats_additions),
    totalLinesDeleted: sum((row) => row.stats_deletions),
    filesModified: new Set(rows.flatMap((row) => row.files_changed)),
  };
}
