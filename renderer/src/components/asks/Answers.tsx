import type { Ref } from 'react';
import { classes } from '../classes';

interface ShownAnswer {
  /** Its place in the list, if it has no other. */
  number?: number;
  label: string;
  about?: string;
  /** Said under the pointer, where there is no room for more. */
  title?: string;
}

interface AnswersProps {
  answers: readonly ShownAnswer[];
  /** Its numbers are keys right now. */
  isFront?: boolean;
  /** With more to read than a word each. */
  isStacked?: boolean;
  /** Set when several may be picked. */
  picked?: readonly number[];
  onAnswer: (number: number) => void;
  ref?: Ref<HTMLDivElement>;
}

/** Every answer has a number, the same one wherever the ask is shown. */
export function Answers({ answers, isFront, isStacked, picked, onAnswer, ref }: AnswersProps) {
  return (
    <div ref={ref} className={classes('answers', isFront && 'live', isStacked && 'stack')}>
      {answers.map(({ label, about, title, number: ownNumber }, index) => {
        const number = ownNumber ?? index + 1;
        const isPicked = picked?.includes(number);
        return (
          <button
            type="button"
            key={number}
            className="ans"
            title={title}
            role={picked && 'checkbox'}
            aria-checked={picked && isPicked}
            onClick={() => onAnswer(number)}
          >
            <b>{number}</b>
            {picked && <i className={classes('box', isPicked && 'on')} />}
            <span>
              {about ? <strong>{label}</strong> : label}
              {about && <small>{about}</small>}
            </span>
          </button>
        );
      })}
    </div>
  );
}
