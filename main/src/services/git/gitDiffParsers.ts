/** Reads what git prints about changes. Every format has its own reader; none of them runs git. */
import type { GitDiffStats, LineCounts, WorktreeStatusEntry } from '../../../../shared/types/gitDiff';

export const noChanges = (): GitDiffStats => ({ additions: 0, deletions: 0, filesChanged: 0 });

/** `--stat`: only its last line, such as "3 files changed, 45 insertions(+), 12 deletions(-)". */
export function parseDiffStats(statsOutput: string): GitDiffStats {
  const summary = statsOutput.trim().split('\n').at(-1) ?? '';
  const number = (pattern: RegExp) => Number(summary.match(pattern)?.[1] ?? 0);
  return {
    filesChanged: number(/(\d+) files? changed/),
    additions: number(/(\d+) insertions?\(\+\)/),
    deletions: number(/(\d+) deletions?\(-\)/),
  };
}

/** `--numstat`. Renamed files come out in git's arrow notation and odd names quoted: good for showing only. */
export function parseNumstat(output: string): LineCounts & { files: string[] } {
  const changes = { additions: 0, deletions: 0, files: [] as string[] };
  for (const line of output.trim().split('\n')) {
    const [added, deleted, ...name] = line.split('\t');
    const file = name.join('\t').trim();
    if (!file) continue;
    changes.additions += lineCount(added);
    changes.deletions += lineCount(deleted);
    changes.files.push(file);
  }
  return changes;
}

/** The numstat lines of one commit in a log. */
export function parseNumstatOutput(lines: readonly string[]): GitDiffStats {
  const stats = noChanges();
  for (const line of lines) {
    const fields = line.trim().match(/^(\d+|-)\s+(\d+|-)\s+\S/);
    if (!fields) continue;
    stats.additions += lineCount(fields[1]);
    stats.deletions += lineCount(fields[2]);
    stats.filesChanged += 1;
  }
  return stats;
}

/** `--numstat -z`: names as they are on disk, and a renamed file under its new one. */
export function parseNumstatZ(
  output: string,
): LineCounts & { files: string[]; fileStats: Record<string, LineCounts> } {
  const byFile = new Map<string, LineCounts>();
  const total = { additions: 0, deletions: 0 };
  const fields = output.split('\0').values();
  for (const field of fields) {
    const record = field.match(/^(\d+|-)\t(\d+|-)\t([^]*)$/);
    if (!record) continue;
    let file = record[3];
    if (!file) {
      fields.next(); // the old name
      file = fields.next().value;
    }
    if (!file) continue;
    const counts = byFile.get(file) ?? { additions: 0, deletions: 0 };
    byFile.set(file, counts); // an unmerged file has two records
    for (const sum of [counts, total]) {
      sum.additions += lineCount(record[1]);
      sum.deletions += lineCount(record[2]);
    }
  }
  return { ...total, files: [...byFile.keys()], fileStats: Object.fromEntries(byFile) };
}

/** `--name-status -z --diff-filter=R`: the earlier name of every renamed file. */
export function parseRenamesZ(output: string): Map<string, string> {
  const renames = new Map<string, string>();
  const fields = output.split('\0');
  for (let at = 0; at + 2 < fields.length; at += 3) renames.set(fields[at + 2]!, fields[at + 1]!);
  return renames;
}

const CONFLICTS = ['DD', 'AU', 'UD', 'UA', 'DU', 'AA', 'UU'];

/** `status --porcelain=v1 -z`. */
export function parseStatusZ(output: string): WorktreeStatusEntry[] {
  const entries: WorktreeStatusEntry[] = [];
  const fields = output.split('\0').values();
  for (const field of fields) {
    if (!field) continue;
    const state = field.slice(0, 2);
    const conflicted = CONFLICTS.includes(state);
    const untracked = state === '??';
    const isTracked = !conflicted && !untracked;
    const entry: WorktreeStatusEntry = {
      path: field.slice(3),
      staged: isTracked && state[0] !== ' ',
      unstaged: isTracked && state[1] !== ' ',
      untracked,
      conflicted,
    };
    if (/[RC]/.test(state)) entry.oldPath = fields.next().value;
    entries.push(entry);
  }
  return entries;
}

/** Names that git printed with `-z`. Nothing is trimmed: a name may begin with a blank. */
export function parseNamesZ(output: string): string[] {
  return output.split('\0').filter(Boolean);
}

/** Git writes "-" for a binary file. */
function lineCount(field: string | undefined): number {
  return Number.parseInt(field ?? '', 10) || 0;
}
