/*
 * Draws the list of changed files, group by group, with a filter above and a line on progress and
 * keys below. It keeps no state: the filter words, the open file and what was seen come from the
 * caller, and each click goes back through a callback. Headings and files share one flat row list,
 * told apart by whether a row has an id.
 */
import type { DiffScope } from '../../../../shared/types/gitDiff';
import { Key } from '../../components/basics/Key';
import { DiffFile } from '../../components/diff/DiffFile';
import { VisibleRows } from '../../components/lists/VisibleRows';
import { FilterField } from '../FilterField';
import { allChanges, type Change, type ChangeGroup } from './changes';

const TITLES: Record<DiffScope, string> = {
  unstaged: 'Not staged',
  staged: 'Staged',
  untracked: 'New files',
  committed: 'Committed',
};

interface FileListProps {
  /** As far as the filter leaves something of them. */
  groups: readonly ChangeGroup[];
  /** All of them. */
  changes: readonly Change[];
  /**
   * Undefined when the filter leaves no file; no row is then the current one.
   */
  open: Change | undefined;
  isSeen: (change: Change) => boolean;
  onOpen: (change: Change) => void;
  onSeen: (change: Change) => void;
  words: string;
  onFilter: (words: string) => void;
}

/** What changed, from counts alone, so that it stands there before any text was read. */
export function FileList({ groups, changes, open, isSeen, onOpen, onSeen, words, onFilter }: FileListProps) {
  // Counted over all changes, not the filtered ones, so typing in the filter doesn't alter the
  // progress shown at the bottom.
  const seen = changes.filter(isSeen).length;
  // The file that Enter in the filter opens. It is undefined when nothing matches, and Enter then
  // does nothing.
  const [first] = allChanges(groups);
  // A group keeps its heading even when it has no files: groups with two files and none give four
  // rows, the last a heading that says "none".
  const rows = groups.flatMap((group) => [group, ...group.changes]);
  return (
    <nav className="files" aria-label="Changed files">
      <FilterField
        label="Filter files"
        words={words}
        onChange={onFilter}
        onEnter={() => first && onOpen(first)}
      />
      <VisibleRows
        rows={rows}
        keyOf={(row) => ('id' in row ? row.id : row.scope)}
        estimatePx={26}
        currentKey={open?.id}
        className="grow"
      >
        {(row) =>
          'id' in row ? (
            <DiffFile
              name={row.name}
              path={row.path}
              added={row.additions}
              removed={row.deletions}
              isOpen={row.id === open?.id}
              isSeen={isSeen(row)}
              isConflicted={row.isConflicted}
              onOpen={() => onOpen(row)}
              onSeen={() => onSeen(row)}
            />
          ) : (
            <h2 className="h4">
              {TITLES[row.scope]} <span className="grow">{row.changes.length || 'none'}</span>
            </h2>
          )
        }
      </VisibleRows>
      <p className="dim">
        {seen} of {changes.length} seen. <Key of="v" /> marks a file seen, <Key of="j" /> <Key of="k" /> move
        on, <kbd className="key">↑ ↓</kbd> choose a line, <Key of="c" /> notes it, <Key of="b" /> leads back
        to the chat.
      </p>
    </nav>
  );
}
