import type { ReactNode } from 'react';
import { classes } from '../classes';

interface ConflictProps {
  /** "TASK-667" */
  reference: string;
  title: string;
  /** What differs: "title", "column". */
  part: string;
  texts: readonly [ConflictingText, ConflictingText];
  isFront?: boolean;
  /** Its answers, or the one that was given. */
  children: ReactNode;
}

interface ConflictingText {
  /** "Here, 11:02" */
  from: string;
  /** What differs is marked with `<mark>`. */
  text: ReactNode;
}

/** Two texts for one thing, of which one is kept. */
export function Conflict(props: ConflictProps) {
  const { reference, title, part, texts, isFront, children } = props;
  return (
    <article className={classes('clash', isFront && 'live')}>
      <header>
        <span className="dim">{reference}</span>
        <b className="cut grow">{title}</b>
        <span className="dim">{part}</span>
      </header>
      <div className="both">
        {texts.map(({ from, text }) => (
          <div key={from}>
            <span className="dim">{from}</span>
            <p>{text}</p>
          </div>
        ))}
      </div>
      {children}
    </article>
  );
}
