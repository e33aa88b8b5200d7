import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useEffect, useRef } from 'react';
import { classes } from '../classes';

interface VisibleRowsProps<Row> {
  rows: readonly Row[];
  keyOf: (row: Row) => string;
  /** About how high a row is, until it was drawn once. */
  estimatePx: number;
  /** Kept in sight. */
  currentKey?: string;
  className?: string;
  children: (row: Row) => ReactNode;
}

/** Scrolls through any number of rows and draws those that can be seen. */
export function VisibleRows<Row>({
  rows,
  keyOf,
  estimatePx,
  currentKey,
  className,
  children,
}: VisibleRowsProps<Row>) {
  const scroller = useRef<HTMLDivElement>(null);
  // oxlint-disable-next-line react/incompatible-library -- what it answers is drawn right here
  const drawn = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => estimatePx,
    getItemKey: (index) => keyOf(rows[index] as Row),
    overscan: 10,
  });

  const currentIndex = rows.findIndex((row) => keyOf(row) === currentKey);
  useEffect(() => {
    if (currentIndex >= 0) drawn.scrollToIndex(currentIndex, { align: 'auto' });
  }, [drawn, currentIndex]);

  const items = drawn.getVirtualItems();
  return (
    <div className={classes('visible-rows', className)} ref={scroller}>
      <div style={{ height: drawn.getTotalSize() }}>
        <div style={{ transform: `translateY(${items[0]?.start ?? 0}px)` }}>
          {items.map(({ key, index }) => (
            <div key={String(key)} data-index={index} ref={drawn.measureElement}>
              {children(rows[index] as Row)}
            </div>
          ))}
        </div>
      </div>
    </div>
  );
}
