/*
 * Lays out one line of the first steps: the mark on the left, then the title with an optional dim
 * note and, below it, whatever the step needs from the person.
 */
import type { ReactNode } from 'react';
import { Mark, type MarkKind } from '../components/basics/Mark';

interface StepProps {
  mark: MarkKind;
  markLabel?: string;
  title: string;
  /** Beside the title: a version, a hint. */
  note?: ReactNode;
  children?: ReactNode;
}

export function Step({ mark, markLabel, title, note, children }: StepProps) {
  return (
    <section className="step">
      <Mark kind={mark} label={markLabel} />
      <div className="grow">
        <h2>
          {title} {note && <span className="dim">{note}</span>}
        </h2>
        {children}
      </div>
    </section>
  );
}
