import type { ReactNode } from 'react';
import { keysInWords, platform, shortcutOverrides } from '../../actions/shortcuts';
import { useValue } from '../../data/store';

interface KeyProps {
  /** The name of a shortcut, or a binding: "newSession", "mod+k". */
  of: string;
  /** The last of several keys in a row. */
  to?: string;
  /** What it does, where nothing else says so. */
  children?: ReactNode;
}

export function Key({ of, to, children }: KeyProps) {
  const keys = keysInWords(of, useValue(shortcutOverrides));
  return (
    <kbd className="key">
      {to ? `${keys}–${to}` : keys}
      {children && <> {children}</>}
    </kbd>
  );
}

/** The keys that answer the front ask from anywhere. */
export function AnswerKeys({ count }: { count: number }) {
  const modifier = platform === 'mac' ? '⌃' : 'Alt+';
  return <kbd className="key">{count > 1 ? `${modifier}1–${count}` : `${modifier}1`}</kbd>;
}
