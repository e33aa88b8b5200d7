import { useState, useSyncExternalStore } from 'react';
import { useWindowWidth } from '../frame/layoutState';
import type { Column } from './board';

/** Beside an open card a narrow window has room for two columns, and a small one for one. */
const SMALL = matchMedia('(max-width: 1040px)');

const subscribeToSmall = (listener: () => void) => {
  SMALL.addEventListener('change', listener);
  return () => SMALL.removeEventListener('change', listener);
};

interface Folding {
  isOpen: (column: Column) => boolean;
  toggle: (column: Column) => void;
}

/** Columns in which one seldom looks are strips until somebody opens them, and so are those without room. */
export function useFolding(columns: readonly Column[], openStageId: string | undefined): Folding {
  const [toggled, setToggled] = useState<ReadonlySet<string>>(new Set());
  const isNarrow = useWindowWidth() === 'narrow';
  const room = useSyncExternalStore(subscribeToSmall, () => SMALL.matches) ? 1 : 2;
  const usual = columns.filter(({ stage }) => !stage.is_terminal && !stage.hidden_by_default);
  const end = usual.findIndex(({ stage }) => stage.id === openStageId) + 1;
  const first = Math.max(0, end - room);
  const shown = new Set(isNarrow && openStageId ? usual.slice(first, first + room) : usual);
  return {
    isOpen: (column) => shown.has(column) !== toggled.has(column.stage.id),
    toggle: ({ stage: { id } }) => {
      const next = new Set(toggled);
      if (!next.delete(id)) next.add(id);
      setToggled(next);
    },
  };
}
