import { useVirtualizer, type VirtualItem } from '@tanstack/react-virtual';
import {
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  memo,
  type ReactNode,
  type UIEvent,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { classes } from '../../components/classes';
import { DiffLine } from '../../components/diff/DiffLine';
import { isFocusFree } from '../../components/focus';
import { PaceContext } from '../../data/store';
import { announce } from '../../frame/announcements';
import type { FileLine, LinedFile } from './fileLines';
import { Inked, LONGEST_DRAWN } from './Inked';
import { type Row, rowsOf } from './rows';

interface FileLinesProps {
  file: LinedFile;
  /** Names the file. Another one begins at its top. */
  label: string;
  /** Changes below each other or side by side, or a whole file, whose lines have one number. */
  layout: 'unified' | 'sides' | 'whole';
  chosen?: FileLine;
  /** What can be done with the chosen line; it stands at its end. */
  chosenAction?: ReactNode;
  /** The same for the line under the pointer. */
  pointedAction?: (line: FileLine) => ReactNode;
  /** Notes, and the field in which one is written. */
  below?: ReadonlyMap<FileLine, ReactNode>;
  onChoose?: (line: FileLine) => void;
}

type ShownRow = Row | { kind: 'below'; content: ReactNode };

/** Heights that are known need no measuring. `.ln` and `.hunk` have them. */
const HEIGHTS = { lines: 19, title: 25, below: 60 } as const;
const TAB_WIDTH = 4;
const KIND_IN_WORDS = { same: 'Line', added: 'Added', removed: 'Removed' } as const;
/** Of the remark that more would follow. */
const REST_WIDTH = 30;

/** Draws the lines that can be seen, and a few around them. All lines move sideways together. */
export function FileLines(props: FileLinesProps) {
  const { file, label, layout, chosen, chosenAction, pointedAction, below, onChoose } = props;
  const [pointed, setPointed] = useState<FileLine>();
  const scroller = useRef<HTMLDivElement>(null);
  const fileRows = useMemo(() => rowsOf(file, layout === 'sides'), [file, layout]);
  const rows = useMemo(() => withBelow(fileRows, below), [fileRows, below]);
  const columns = useMemo(() => longestLine(file), [file]);
  // Comes before the list below looks where it stands.
  useLayoutEffect(() => void scroller.current?.scrollTo(0, 0), [label]);
  // Lines stay in the elements of those before them, also of another file. Only what lies between them is measured.
  const getItemKey = useCallback(
    (index: number) => (rows[index]?.kind === 'below' ? `${label}:${index}` : index),
    [rows, label],
  );
  // oxlint-disable-next-line react/incompatible-library -- the page is built without React's compiler
  const virtualizer = useVirtualizer({
    count: rows.length,
    getItemKey,
    getScrollElement: () => scroller.current,
    estimateSize: (index) => HEIGHTS[rows[index]!.kind],
    overscan: 20,
  });
  const chosenRow = chosen ? rows.findIndex((row) => holds(row, chosen)) : -1;
  useEffect(() => {
    if (chosenRow >= 0) virtualizer.scrollToIndex(chosenRow);
  }, [chosenRow, virtualizer]);

  // Whoever arrives here chooses a line with the arrows at once.
  const isChoosable = useContext(PaceContext) === 'frame' && onChoose !== undefined;
  useEffect(() => {
    if (isChoosable && isFocusFree()) scroller.current?.focus({ preventScroll: true });
  }, [isChoosable]);

  // Rows end where the scroll bar begins, and only a script knows where that is.
  useEffect(() => {
    const { current } = scroller;
    if (!current) return;
    const watch = new ResizeObserver(() =>
      current.style.setProperty('--seen-width', `${current.clientWidth}px`),
    );
    watch.observe(current);
    return () => watch.disconnect();
  }, []);

  const moveSideways = ({ currentTarget }: UIEvent<HTMLElement>) =>
    currentTarget.style.setProperty('--aside-by', `${-currentTarget.scrollLeft}px`);
  const lineAt = ({ target }: MouseEvent): FileLine | undefined => {
    const cell = target instanceof Element && target.closest<HTMLElement>('[data-line]');
    const [index, side] = cell ? (cell.dataset.line ?? '').split(':').map(Number) : [];
    const row = index === undefined ? undefined : rows[index];
    return row?.kind === 'lines' ? row.lines[side ?? 0] : undefined;
  };
  const choose = (event: MouseEvent) => {
    const line = lineAt(event);
    if (line) onChoose?.(line);
  };
  const chooseWithArrows = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step || event.target !== event.currentTarget) return;
    event.preventDefault();
    const start = chosenRow >= 0 ? chosenRow + step : (virtualizer.range?.startIndex ?? 0);
    for (let index = start; rows[index]; index += step) {
      const row = rows[index];
      const line = row?.kind === 'lines' && row.lines.findLast(Boolean);
      if (!line) continue;
      announce(`${KIND_IN_WORDS[line.kind]} ${line.newNumber ?? line.oldNumber ?? ''}: ${line.text}`);
      return onChoose?.(line);
    }
  };

  return (
    <div
      className="code lined"
      role="region"
      aria-label={label}
      tabIndex={0}
      ref={scroller}
      onScroll={moveSideways}
      onClick={onChoose && choose}
      onPointerMove={pointedAction && ((event) => setPointed(lineAt(event)))}
      onPointerLeave={pointedAction && (() => setPointed(undefined))}
      onKeyDown={onChoose && chooseWithArrows}
    >
      <div
        className={classes('extent', layout)}
        style={{ height: virtualizer.getTotalSize(), '--columns': columns } as CSSProperties}
      >
        <div className="sideways">
          {virtualizer.getVirtualItems().map((item) => (
            <PlacedRow
              key={item.key}
              row={rows[item.index]!}
              item={item}
              chosen={chosen}
              chosenAction={chosenAction}
              pointed={pointed}
              pointedAction={pointedAction}
              measure={virtualizer.measureElement}
            />
          ))}
        </div>
      </div>
    </div>
  );
}

interface PlacedRowProps {
  row: ShownRow;
  item: VirtualItem;
  chosen: FileLine | undefined;
  chosenAction: ReactNode;
  pointed: FileLine | undefined;
  pointedAction: FileLinesProps['pointedAction'];
  measure: (element: HTMLElement | null) => void;
}

function PlacedRow(props: PlacedRowProps) {
  const { row, item, chosen, chosenAction, pointed, pointedAction, measure } = props;
  const { index, start } = item;
  return (
    <div
      className="placed"
      style={{ transform: `translateY(${start}px)` }}
      data-index={index}
      ref={row.kind === 'below' ? measure : undefined}
    >
      {row.kind === 'title' && <div className="hunk">{row.text}</div>}
      {row.kind === 'below' && row.content}
      {row.kind === 'lines' &&
        row.lines.map((line, side) => (
          <div
            key={side}
            className={classes('cell', line === chosen && line && 'chosen')}
            data-line={`${index}:${side}`}
          >
            {line && <InkedLine line={line} />}
            {line && line === chosen && side === row.lines.length - 1 && chosenAction}
            {line && line === pointed && line !== chosen && pointedAction?.(line)}
          </div>
        ))}
    </div>
  );
}

const InkedLine = memo(({ line }: { line: FileLine }) => (
  <DiffLine kind={line.kind} oldNumber={line.oldNumber} newNumber={line.newNumber}>
    <Inked text={line.text} inks={line.inks} />
  </DiffLine>
));

const holds = (row: ShownRow, line: FileLine) => row.kind === 'lines' && row.lines.includes(line);

function withBelow(rows: readonly Row[], below: FileLinesProps['below']): readonly ShownRow[] {
  if (!below?.size) return rows;
  return rows.flatMap((row): ShownRow[] => {
    if (row.kind !== 'lines') return [row];
    const contents = [...new Set(row.lines)].map((line) => line && below.get(line));
    return [row, ...contents.filter(Boolean).map((content) => ({ kind: 'below' as const, content }))];
  });
}

/** In characters as wide as a digit. Those of East Asia take two. */
function longestLine({ passages }: LinedFile): number {
  let longest = 0;
  for (const { lines } of passages) {
    for (const { text } of lines) {
      if (text.length * TAB_WIDTH <= longest) continue;
      const extra =
        (text.match(/\t/g)?.length ?? 0) * (TAB_WIDTH - 1) + (text.match(/[\u1100-\uffff]/g)?.length ?? 0);
      longest = Math.max(longest, text.length + extra);
    }
  }
  return Math.min(longest, LONGEST_DRAWN + REST_WIDTH);
}
