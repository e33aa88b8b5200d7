/*
 * Draws the list of files beside an open file: a search field above rows, of which only the given
 * ones are known here. It keeps no state, so the words, the rows and the current path come from
 * the caller, and each click or search goes back to it through onOpen and onSearch. Tree rows and
 * found rows share one row component.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { classes } from '../../components/classes';
import { VisibleRows } from '../../components/lists/VisibleRows';
import { FilterField } from '../FilterField';
import type { TreeRow } from './tree';

interface FileTreeProps {
  rows: readonly TreeRow[];
  currentPath: string | undefined;
  onOpen: (row: TreeRow) => void;
  words: string;
  onSearch: (words: string) => void;
}

/**
 * Enter in the field opens the first row, and does nothing while the list is empty. The note that
 * nothing was found needs words as well, so an empty tree alone does not show it.
 */
export function FileTree({ rows, currentPath, onOpen, words, onSearch }: FileTreeProps) {
  return (
    <nav className="files" aria-label="Files">
      <FilterField
        label="Find files"
        words={words}
        onChange={onSearch}
        onEnter={() => rows[0] && onOpen(rows[0])}
      />
      <VisibleRows
        rows={rows}
        keyOf={({ path }) => path}
        estimatePx={26}
        currentKey={currentPath}
        className="grow"
      >
        {(row) => <Row row={row} isCurrent={row.path === currentPath} onOpen={() => onOpen(row)} />}
      </VisibleRows>
      {words && rows.length === 0 && <p className="dim">No file is called that.</p>}
    </nav>
  );
}

interface RowProps {
  row: TreeRow;
  isCurrent: boolean;
  onOpen: () => void;
}

/**
 * A found folder carries no isOpen, which aria-expanded reports as false; a file gets no
 * aria-expanded at all.
 */
function Row({ row: { path, name, isDirectory, isOpen, depth, folder }, isCurrent, onOpen }: RowProps) {
  const Chevron = isOpen ? ChevronDown : ChevronRight;
  // The indent grows with depth: a row two folders deep starts 8 + 2 * 14 = 36 pixels in.
  return (
    <div className={classes('file', isCurrent && 'on')} style={{ paddingLeft: 8 + depth * 14 }}>
      <button
        type="button"
        title={path}
        aria-expanded={isDirectory ? isOpen === true : undefined}
        aria-current={isCurrent || undefined}
        onClick={onOpen}
      >
        <span className="fold">{isDirectory && <Chevron aria-hidden />}</span>
        <span className="cut">{name}</span>
        {folder && <small className="cut dim">{folder}</small>}
      </button>
    </div>
  );
}
