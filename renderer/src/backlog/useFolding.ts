import { useState } from 'react';
import { useWindowWidth } from '../frame/layoutState';
import type { Column } from './board';

/** Beside an open card a narrow window has room for two columns. */
const NARROW_ROOM = 2;

interface Folding {
  isOpen: (column: Column) => boolean;
  toggle: (column: Column) => void;
}

/** Columns in which one seldom looks are strips until somebody opens them, and so are those without room. */
export function useFolding(columns: readonly Column[], openStageId: string | undefined): Folding {
  const [toggled, setToggled] = useState<ReadonlySet<string>>(new Set());
  const isNarrow = useWindowWidth() === 'narrow';
  const usual = columns.filter(({ stage }) => !stage.is_terminal && !stage.hidden_by_default);
  const end = usual.findIndex(({ stage }) => stage.id === openStageId) + 1;
  const first = Math.max(0, end - NARROW_ROOM);
  const shown = new Set(isNarrow && openStageId ? usual.slice(first, first + NARROW_ROOM) : usual);
  return {
    isOpen: (column) => shown.has(column) !== toggled.has(column.stage.id),
    toggle: ({ stage: { id } }) => {
      const next = new Set(toggled);
      if (!next.delete(id)) next.add(id);
      setToggled(next);
    },
  };
}
