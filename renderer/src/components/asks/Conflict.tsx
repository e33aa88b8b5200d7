import type { ReactNode } from 'react';
import { classes } from '../classes';
import { Answers } from './Answers';

interface ConflictProps {
  /** "TASK-667" */
  reference: string;
  title: string;
  /** What differs: "title", "column". */
  part: string;
  texts: readonly [ConflictingText, ConflictingText];
  answers: readonly { label: string }[];
  isFront?: boolean;
  /** Once answered: "Kept ours". */
  given?: string;
  onAnswer: (number: number) => void;
}

interface ConflictingText {
  /** "Here, 11:02" */
  from: string;
  /** What differs is marked with `<mark>`. */
  text: ReactNode;
}

/** Two texts for one thing, of which one is kept. */
export function Conflict(props: ConflictProps) {
  const { reference, title, part, texts, answers, isFront, given, onAnswer } = props;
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
      {given ? (
        <p className="given">{given}</p>
      ) : (
        <Answers answers={answers} isFront={isFront} onAnswer={onAnswer} />
      )}
    </article>
  );
}
