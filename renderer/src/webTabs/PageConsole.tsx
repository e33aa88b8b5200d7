/*
 * Lists what a page wrote to its console and which requests it made, one of the two at a time.
 * Both logs are fetched from the main process every second while the sheet is in view, each from
 * its own cursor onward, and added to what is already known. The list follows its end unless the
 * person has scrolled up. Marked text is reported to the parent through `onSelect`.
 */
import { X } from 'lucide-react';
import { type RefObject, useContext, useEffect, useRef, useState } from 'react';
import type { WebConsoleEntry, WebNetworkEntry, WebTabLogs } from '../../../shared/types/webViewer';
import { Button } from '../components/basics/Button';
import { Segments } from '../components/basics/Segments';
import { classes } from '../components/classes';
import { nameInPath } from '../components/words';
import { mainProcess } from '../data/mainProcess';
import { PaceContext } from '../data/store';
import { useSelectedText } from '../terminals/useSelectedText';

const LOOK_INTERVAL_MS = 1000;
/**
 * Counts entries, for each log by itself.
 */
const LONGEST_LOG = 500;

interface PageConsoleProps {
  tabId: string;
  /** Tells what the person has marked. */
  onSelect: (text: string) => void;
  onClose: () => void;
}

/** What the page says to its developers, and what it has asked for. */
export function PageConsole({ tabId, onSelect, onClose }: PageConsoleProps) {
  const [shown, setShown] = useState<'console' | 'network'>('console');
  // Both logs are read whichever one is listed, so that both segments can show their count.
  const messages = useTabLog(tabId, 'console');
  const requests = useTabLog(tabId, 'network');
  const lines = useRef<HTMLDivElement>(null);
  useSelectedText(lines, onSelect);
  const open = shown === 'console' ? messages : requests;
  useEnd(lines, open.entries);
  return (
    <section className="page-console" aria-label="Console">
      <header>
        <Segments
          label="What is listed"
          options={[
            { id: 'console', label: `Console ${messages.entries.length || ''}` },
            { id: 'network', label: `Network ${requests.entries.length || ''}` },
          ]}
          value={shown}
          onChange={setShown}
        />
        <span className="grow" />
        <Button look="bare" isSmall onClick={open.clear}>
          Clear
        </Button>
        <Button look="bare" isSmall icon={X} aria-label="Close the console" onClick={onClose} />
      </header>
      <div className="page-log" role="log" aria-live="off" aria-label="Lines" tabIndex={0} ref={lines}>
        {open.entries.length === 0 && <p className="dim">Nothing yet.</p>}
        {shown === 'console'
          ? messages.entries.map((entry) => <Message key={entry.seq} entry={entry} />)
          : requests.entries.map((entry) => <Request key={entry.seq} entry={entry} />)}
      </div>
    </section>
  );
}

const TO_THE_SECOND = new Intl.DateTimeFormat('en-GB', { timeStyle: 'medium' });

/**
 * The short words are only for reading; the class of the line still takes the level itself, such
 * as 'warning'.
 */
const LEVELS = { debug: 'debug', info: 'log', warning: 'warn', error: 'error' } as const;

function Message({ entry: { at, level, message, source, line } }: { entry: WebConsoleEntry }) {
  return (
    <div className="page-line">
      <time>{TO_THE_SECOND.format(at)}</time>
      <b className={classes(level)}>{LEVELS[level]}</b>
      <span>{message}</span>
      <i>{source && [nameInPath(source), line].filter(Boolean).join(':')}</i>
    </div>
  );
}

function Request({ entry: { at, method, url, status, error, durationMs } }: { entry: WebNetworkEntry }) {
  // A request fails through an error or through a status from 400 on: 404 is marked, 304 is not.
  const hasFailed = error !== null || (status ?? 0) >= 400;
  return (
    <div className="page-line">
      <time>{TO_THE_SECOND.format(at)}</time>
      <b className={classes(hasFailed && 'error')}>{status ?? 'failed'}</b>
      <span>
        {method} {url} {error}
      </span>
      <i>{durationMs !== null && `${durationMs} ms`}</i>
    </div>
  );
}

/** Grows while one looks at it. */
function useTabLog<Kind extends 'console' | 'network'>(tabId: string, kind: Kind) {
  const [entries, setEntries] = useState<readonly WebTabLogs[Kind][]>([]);
  // A ref, so it outlives a pause out of view: the next look goes on where the last one ended and
  // fetches nothing twice.
  const cursor = useRef(0);
  const isVisible = useContext(PaceContext) === 'frame';
  useEffect(() => {
    if (!isVisible) return;
    // A read may take longer than the interval. Looks that come meanwhile are dropped, not queued.
    let isReading = false;
    const look = async () => {
      if (isReading) return;
      isReading = true;
      try {
        const since = cursor.current;
        const slice = await mainProcess.webViewer.readLog.query({ tabId, kind, since });
        // The effect may have started anew during the read, and its own look may have moved the
        // cursor already. Adding this slice as well would then double its entries.
        if (cursor.current !== since) return;
        cursor.current = slice.cursor;
        const added = slice.entries as WebTabLogs[Kind][];
        // With 490 known and 30 added, the oldest 20 of the 520 fall out. An empty slice leaves
        // the state alone and spares a render.
        if (added.length > 0) setEntries((known) => [...known, ...added].slice(-LONGEST_LOG));
      } catch {
        // The next look may find more.
      } finally {
        isReading = false;
      }
    };
    void look();
    const timer = setInterval(() => void look(), LOOK_INTERVAL_MS);
    return () => clearInterval(timer);
  }, [isVisible, tabId, kind]);
  // Empties the list but leaves the cursor where it is, so cleared entries do not return with the
  // next look.
  return { entries, clear: () => setEntries([]) };
}

/** Whoever has not scrolled up sees what comes last. */
function useEnd(scroller: RefObject<HTMLElement | null>, entries: readonly unknown[]): void {
  // True from the start, so a list that was never scrolled follows its end.
  const isAtEnd = useRef(true);
  useEffect(() => {
    const element = scroller.current;
    if (!element) return;
    const note = () => {
      // Up to 20 pixels from the end still count as the end: of 1000 in height with 300 in view, a
      // scrollTop of 685 leaves 15 and keeps following.
      isAtEnd.current = element.scrollHeight - element.scrollTop - element.clientHeight < 20;
    };
    element.addEventListener('scroll', note, { passive: true });
    return () => element.removeEventListener('scroll', note);
  }, [scroller]);
  // New lines make the list taller without a scroll event, so `isAtEnd` still tells where the
  // person was before they came. Measuring only now would find the end already out of reach.
  useEffect(() => {
    if (isAtEnd.current) scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
  }, [scroller, entries]);
}
