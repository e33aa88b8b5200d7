/*
 * Draws a task as a row of stations, and the heading row that names them. The state's kind and
 * step settle which station carries the mark, which ones count as past, and what the mark says.
 * Nothing is stored here: a new `state` moves the mark, and a click goes to `onOpen`.
 */
import type { ReactNode } from 'react';
import { Mark, type MarkKind } from '../basics/Mark';
import { classes } from '../classes';

export type LaneState =
  | { kind: 'queued' }
  | { kind: 'working'; step: number }
  | { kind: 'checking'; step: number }
  | { kind: 'sentBack'; step: number }
  | { kind: 'blocked'; step: number }
  | { kind: 'failed'; step: number }
  | { kind: 'merged' };

interface LaneProps {
  title: string;
  about?: ReactNode;
  /** The steps every lane walks, the last one being the merge. */
  steps: readonly string[];
  state: LaneState;
  took?: ReactNode;
  isOpen?: boolean;
  onOpen: () => void;
}

/**
 * Partial, so a kind without an entry compiles and its station gets the plain `<i>`; the table in
 * `wordsFor` needs an entry for each kind.
 */
const MARKS: Partial<Record<LaneState['kind'], MarkKind>> = {
  queued: 'wait',
  working: 'run',
  checking: 'check',
  // Its agent works on the remarks; nobody else has to.
  sentBack: 'run',
  blocked: 'block',
  failed: 'fail',
  merged: 'done',
};

/** A task on its way through a sprint: its steps are stations on a line. */
export function Lane({ title, about, steps, state, took, isOpen, onOpen }: LaneProps) {
  // Zero-based index of the station with the mark. Queued stands at 0 and merged at the last one,
  // so four steps give 3; the other kinds bring their own `step`.
  const here = state.kind === 'merged' ? steps.length - 1 : state.kind === 'queued' ? 0 : state.step;
  const mark = MARKS[state.kind];
  return (
    <button type="button" className={classes('lane', isOpen && 'on')} onClick={onOpen}>
      <span className="who">
        <b className="cut">{title}</b>
        {about && <span className="cut">{about}</span>}
      </span>
      {steps.map((step, index) => {
        // With four steps and `step` 2, stations 0 and 1 are past and 2 is `here`. Merged makes
        // the last station past as well, so it loses the `here` look but keeps its mark, which
        // depends on the index alone.
        const isPast = index < here || state.kind === 'merged';
        // Keyed by name, so the steps of a lane need distinct names.
        return (
          <span key={step} className={classes('stop', isPast && 'past', !isPast && index === here && 'here')}>
            {index === here && mark ? <Mark kind={mark} label={wordsFor(state, step)} /> : <i />}
          </span>
        );
      })}
      <span className="meta">{took}</span>
    </button>
  );
}

function wordsFor({ kind }: LaneState, step: string): string {
  const words = {
    queued: 'Queued',
    working: `At “${step}”`,
    checking: `Being checked at “${step}”`,
    sentBack: `Sent back to “${step}”`,
    blocked: `Blocked at “${step}”`,
    failed: `Failed at “${step}”`,
    merged: 'Merged',
  };
  return words[kind];
}

/** The names of the steps above the lanes. */
export function LaneHeads({ children, steps }: { children: ReactNode; steps: readonly string[] }) {
  // Shares the `lane`, `who` and `meta` classes with `Lane` and has one cell per step, so it needs
  // the same `steps` in the same order to stand above the right stations.
  return (
    <div className="lane heads">
      <span className="who">{children}</span>
      {steps.map((step) => (
        <span key={step}>{step}</span>
      ))}
      <span className="meta" />
    </div>
  );
}
