import { useVirtualizer } from '@tanstack/react-virtual';
import {
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import type { Ask } from '../asks/ask';
import { useAsks } from '../asks/useAsks';
import { Button } from '../components/basics/Button';
import { Placeholder } from '../components/states/Placeholder';
import { PaceContext } from '../data/store';
import { ChatRow } from './ChatRow';
import { Finder } from './Finder';
import {
  AT_END_PX,
  type End,
  measureWhileShown,
  observeWhileShown,
  useEnd,
  useHoldStill,
  useRoomOfAnswered,
} from './holdInPlace';
import { estimatedHeight, rowsOf } from './rows';
import { useAway } from './useAway';
import { useLasts } from './useLasts';
import { transcriptOf, useIsWriting, useTranscript } from './useTranscript';
import { useWaits } from './useWaits';

interface ConversationProps {
  /** The panel of a chat, or a conversation that `bringTalk` has brought. */
  talkId: string;
  isWorking: boolean;
  /** Whether this is where an ask is read and answered. Stays the same function. */
  isAskedHere: (ask: Ask) => boolean;
  /** The name of who works here. */
  agent: string;
  /** Whose absences it shows. */
  sessionId?: string;
  /** Gets the way to the end of the conversation. */
  toEnd: RefObject<() => void>;
  /** Stands there while nobody has said anything. */
  children: ReactNode;
}

/** What was said and done in a chat, with what waits for the person at its end. */
export function Conversation({ children, ...talk }: ConversationProps) {
  const { talkId, isWorking } = talk;
  const { state, failure, items } = useTranscript(talkId);
  if (state === 'ready') {
    return items.length > 0 || isWorking ? <Rows {...talk} /> : children;
  }
  const refetch = () => transcriptOf(talkId).readAgain();
  const error = state === 'failed' ? (failure ?? state) : undefined;
  return <Placeholder of="chat" what="The conversation" query={{ error, refetch }} />;
}

/** Between two things that an agent does there is mostly less. */
const QUIET_MS = 700;
/** Nearer to the beginning than this, older turns are fetched. */
const NEAR_START_PX = 2000;
const ROWS_AROUND_SCREEN = 6;
const SPACE_BELOW_PX = 10;

function Rows({
  talkId,
  isWorking,
  isAskedHere,
  agent,
  sessionId,
  toEnd,
}: Omit<ConversationProps, 'children'>) {
  const isVisible = useContext(PaceContext) === 'frame';
  const { items, hasOlder, lastOutputAt, retry } = useTranscript(talkId);
  const isWriting = useIsWriting(talkId);
  const { asks: allAsks, waiting, toRead } = useAsks();
  const isAsked = waiting.some(isAskedHere);
  const waits = useWaits(sessionId, waiting.filter(isAskedHere).length);
  const showsNothing = !isWriting && !isAsked && (retry !== undefined || items.at(-1)?.kind !== 'work');
  const isQuiet = useLasts(isWorking && showsNothing, QUIET_MS);
  const away = useAway(sessionId);
  const rows = useMemo(() => {
    const asks = allAsks.filter(isAskedHere);
    return rowsOf({ items, away, isWriting, isQuiet, retry, asks });
  }, [items, away, isWriting, isQuiet, retry, allAsks, isAskedHere]);

  const scroller = useRef<HTMLDivElement>(null);
  const [isOpening, holdStill] = useHoldStill();
  const [keptPx, keepRoom] = useState(0);
  // oxlint-disable-next-line react/incompatible-library -- the page is built without React's compiler
  const virtualizer = useVirtualizer<HTMLDivElement, HTMLElement, string>({
    count: rows.length,
    getScrollElement: () => scroller.current,
    getItemKey: useCallback((index: number) => rows[index]?.key ?? String(index), [rows]),
    estimateSize: (index) => estimatedHeight(rows[index]),
    overscan: ROWS_AROUND_SCREEN,
    // It opens at its end. Else the rows at its beginning would be drawn first.
    initialRect: { width: innerWidth, height: innerHeight },
    initialOffset: (list) => Math.max(0, list.getTotalSize() - innerHeight),
    anchorTo: isOpening ? 'start' : 'end',
    followOnAppend: true,
    scrollEndThreshold: AT_END_PX,
    paddingEnd: SPACE_BELOW_PX + keptPx,
    observeElementRect: observeWhileShown,
    measureElement: measureWhileShown,
  });
  useLayoutEffect(() => virtualizer.scrollToEnd(), [virtualizer]);
  const end = useEnd(scroller);
  useLayoutEffect(() => {
    toEnd.current = end.go;
  });
  // Its questions stand at the end.
  const isSought = rows.some(({ key }) => key === toRead);
  if (isSought && !end.isAt) end.go();
  useRoomOfAnswered(rows, virtualizer.getTotalSize() - keptPx, keepRoom);

  const isNearStart = isVisible && (virtualizer.scrollOffset ?? Infinity) < NEAR_START_PX;
  useEffect(() => {
    if (isNearStart && hasOlder) void transcriptOf(talkId).readOlder();
  }, [isNearStart, hasOlder, talkId, items]);

  const drawn = virtualizer.getVirtualItems();
  const [first, last] = [drawn[0], drawn.at(-1)];
  const lastItem = items.at(-1);
  return (
    <>
      <Finder panelId={talkId} rows={rows} list={virtualizer} onFound={end.letGo} />
      <div
        className="chat"
        role="log"
        aria-label="Conversation"
        aria-live="off"
        tabIndex={0}
        ref={scroller}
        onClickCapture={({ target }) => {
          if (!(target instanceof Element && target.closest('[aria-expanded]'))) return;
          holdStill();
          end.letGo();
        }}
      >
        <div style={{ height: first?.start ?? 0 }} />
        {drawn.map(({ index, key }) => {
          const row = rows[index];
          const isLive = row?.kind === 'item' && row.item === lastItem && isWorking;
          return (
            row && (
              <ChatRow
                key={key}
                row={row}
                index={index}
                measure={virtualizer.measureElement}
                panelId={talkId}
                waits={waits}
                agent={agent}
                isLive={isLive}
                isWaiting={isLive && isAsked}
                lastOutputAt={lastOutputAt}
              />
            )
          );
        })}
        <div style={{ height: virtualizer.getTotalSize() - (last?.end ?? 0) }} />
      </div>
      <NewBelow rows={rows} end={end} />
    </>
  );
}

/** Tells somebody who reads further up what has come in below. */
function NewBelow({ rows, end }: { rows: readonly { key: string }[]; end: End }) {
  const [lastSeen, setLastSeen] = useState(rows.at(-1)?.key);
  const newest = rows.at(-1)?.key;
  if (end.isAt && lastSeen !== newest) setLastSeen(newest);
  if (end.isAt) return null;
  const count = rows.length - 1 - rows.findIndex(({ key }) => key === lastSeen);
  return (
    <div className="below">
      <Button isSmall onClick={end.go}>
        {count > 0 && count < rows.length ? `${count} new` : 'To the end'}
      </Button>
    </div>
  );
}
