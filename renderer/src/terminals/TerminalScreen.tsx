/*
 * Joins an xterm terminal to a source: what the source prints is drawn, and what is typed, and
 * each new size, goes back to it. One effect builds the terminal and takes it down again. Two
 * smaller ones reach it through a ref to change its colours and to focus it, and so must come
 * after the first.
 */
import { FitAddon } from '@xterm/addon-fit';
import { Terminal } from '@xterm/xterm';
import '@xterm/xterm/css/xterm.css';
import './terminals.css';
import { type RefObject, useContext, useEffect, useRef } from 'react';
import { PaceContext, useValue } from '../data/store';
import { theme } from '../frame/theme';
import { printPaced } from './pacedPrinting';
import { resizeInPlace, shortenPastLines } from './pastLines';
import { followTerminal, type TerminalSource } from './terminalSource';
import { terminalTheme } from './terminalTheme';

const SCROLLBACK_LINES = 10_000;

interface TerminalScreenProps {
  label: string;
  source: TerminalSource;
  /** For whoever wants to empty it. */
  terminalRef?: RefObject<Terminal | null>;
  /** Tells what the person has marked. Must stay the same, too. */
  onSelect?: (text: string) => void;
}

/** A live terminal. `source` must stay the same as long as the terminal does. */
export function TerminalScreen({ label, source, terminalRef, onSelect }: TerminalScreenProps) {
  const place = useRef<HTMLDivElement>(null);
  const terminal = useRef<Terminal>(null);
  const isVisible = useContext(PaceContext) === 'frame';
  const chosenTheme = useValue(theme);

  // A change of any dependency throws the terminal away, with its scrollback, and builds another.
  // That is why `source` and `onSelect` must be stable.
  useEffect(() => {
    const element = place.current;
    if (!element) return;
    const created = new Terminal({
      scrollback: SCROLLBACK_LINES,
      fontFamily: getComputedStyle(document.body).getPropertyValue('--font-code'),
      fontSize: 12.5,
      lineHeight: 1.25,
      cursorBlink: false,
      minimumContrastRatio: 4.5, // programs choose their colours for a dark terminal
      theme: terminalTheme(),
    });
    const fitting = new FitAddon();
    created.loadAddon(fitting);
    created.open(element);
    created.textarea?.setAttribute('aria-label', label);
    // A hidden terminal has no size, and keeps the one it had.
    const fit = () => {
      // A height of 0 gives false and ends it here, as does a size that is already in use, so
      // programs are not made to redraw for nothing.
      const size = element.clientHeight > 0 && fitting.proposeDimensions();
      if (!size || (size.cols === created.cols && size.rows === created.rows)) return;
      resizeInPlace(created, () => fitting.fit());
    };
    // Rejections are swallowed, because a size can be told at any time, also to a process that is
    // no longer there.
    const tellSize = ({ cols, rows }: { cols: number; rows: number }) =>
      void source.resize(cols, rows).catch(() => {}); // it may have ended
    const resizing = new ResizeObserver(fit);
    resizing.observe(element);
    created.onData((data) => void source.write(data).catch(() => {}));
    if (onSelect) created.onSelectionChange(() => onSelect(created.getSelection()));
    // Begins only after `open`, so the output has a screen to go to.
    const stop = followTerminal(source, printPaced(created));
    const stopShortening = shortenPastLines(created);
    fit();
    // The first fit happens before `onResize` is listened to, and may change nothing at all. So
    // the size is told once by hand, and later changes tell themselves.
    tellSize(created);
    created.onResize(tellSize);
    terminal.current = created;
    if (terminalRef) terminalRef.current = created;
    return () => {
      // The source is cut off before the terminal is disposed of, so that no output is printed to
      // one that is gone.
      stop();
      stopShortening();
      resizing.disconnect();
      created.dispose();
    };
  }, [source, label, terminalRef, onSelect]);

  useEffect(() => {
    // `terminalTheme` takes no argument. The chosen theme is here to run this again when it
    // changes.
    if (chosenTheme && terminal.current) terminal.current.options.theme = terminalTheme();
  }, [chosenTheme]);
  useEffect(() => {
    if (isVisible) terminal.current?.focus();
  }, [isVisible]);

  return <div className="terminal-screen" data-keyboard="terminal" ref={place} />;
}
