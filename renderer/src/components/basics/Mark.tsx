import { classes } from '../classes';
import { useHasBeenQuiet } from './useHasBeenQuiet';

/** What a mark says to those who cannot see it. Each also has an outline of its own, so none needs colour. */
const WORDS = {
  ask: 'Needs you',
  fail: 'Failed',
  run: 'Running',
  new: 'Finished, not seen yet',
  done: 'Done',
  idle: 'Idle',
  wait: 'Queued',
  pause: 'Paused',
  check: 'Being checked',
  block: 'Blocked',
} as const;

export type MarkKind = keyof typeof WORDS;

export const MARK_KINDS = Object.keys(WORDS) as MarkKind[];

interface MarkProps {
  kind: MarkKind;
  /** Where the usual word would mislead. */
  label?: string;
  /** A failure that somebody already works on; only what waits for the person is red. */
  isCalm?: boolean;
  /** A running arc rests while there is nothing new, which is how one sees a stuck agent. */
  lastOutputAt?: number;
}

export function Mark({ kind, label = WORDS[kind], isCalm, lastOutputAt }: MarkProps) {
  const isQuiet = useHasBeenQuiet(kind === 'run' ? lastOutputAt : undefined);
  const look = classes('st', `st-${kind}`, isCalm && 'calm', isQuiet && 'rest');
  return <i className={look} role="img" aria-label={isQuiet ? `${label}, silent` : label} />;
}
