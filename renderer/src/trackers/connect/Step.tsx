import type { ReactNode } from 'react';
import { Button } from '../../components/basics/Button';
import { EntryError } from '../../components/basics/EntryError';
import { Mark } from '../../components/basics/Mark';

export interface StepProps {
  state: 'done' | 'now' | 'later';
  /** While it is open or to come, and once it is done. */
  title: readonly [string, string];
  about?: ReactNode;
  /** Why one cannot go on from here. */
  refusal: string | undefined;
  onChange: () => void;
  /** There is nothing to change. */
  isFixed?: boolean;
  children: ReactNode;
}

const MARKS = {
  done: { kind: 'done', label: 'Done' },
  now: { kind: 'new', label: 'Your turn' },
  later: { kind: 'wait', label: 'Later' },
} as const;

/** Open when it is its turn; before and after that, a line. */
export function Step(props: StepProps) {
  const { state, title, about, refusal, isFixed, onChange, children } = props;
  const [open, done] = title;
  return (
    <li className={state} aria-current={state === 'now' ? 'step' : undefined}>
      <Mark {...MARKS[state]} />
      <div className="grow">
        <b>{state === 'done' ? done : open}</b>
        {state !== 'later' && about && <p className="dim">{about}</p>}
        {state === 'now' && children}
        {state === 'now' && refusal && <EntryError>{refusal}</EntryError>}
      </div>
      {state === 'done' && !isFixed && (
        <Button look="bare" isSmall onClick={onChange}>
          Change
        </Button>
      )}
    </li>
  );
}
