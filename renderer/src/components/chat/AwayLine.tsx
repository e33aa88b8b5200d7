import type { ReactNode } from 'react';
import { timeOfDay } from '../time';

interface AwayLineProps {
  /** When the person stopped reading. */
  since: number;
  /** "18 min" */
  awayFor: string;
  /** What happened, as far as somebody knows. */
  children?: ReactNode;
}

/** Drawn once, where the person stopped reading. */
export function AwayLine({ since, awayFor, children }: AwayLineProps) {
  return (
    <div className="back">
      <time className="mg">{timeOfDay(since)}</time>
      <div>
        <p>
          <strong>
            While you were away, {awayFor}
            {children && ':'}
          </strong>{' '}
          {children}
        </p>
      </div>
    </div>
  );
}
