import type { ReactNode } from 'react';
import { Button } from '../basics/Button';
import { Mark } from '../basics/Mark';

interface ConfirmationProps {
  question: string;
  /** Names what will be gone. */
  children: ReactNode;
  /** The verb of the step: "End and delete". */
  confirm: string;
  keep: string;
  onConfirm: () => void;
  onKeep: () => void;
  /** What it says no longer holds, so one has to look again first. */
  outdated?: { because: string; onLookAgain: () => void };
}

/** Only for what cannot be undone. Everything else offers "Undo" afterwards. */
export function Confirmation(props: ConfirmationProps) {
  const { question, children, confirm, keep, onConfirm, onKeep, outdated } = props;
  return (
    <div className="sure" role="group" aria-label={question}>
      <b>{question}</b>
      {outdated ? (
        <>
          <p>
            <Mark kind="block" label="Out of date" /> {outdated.because}
          </p>
          <Button isSmall onClick={outdated.onLookAgain}>
            Look again
          </Button>
        </>
      ) : (
        <>
          <p>{children}</p>
          <div className="row-x">
            <Button look="main" isSmall onClick={onConfirm}>
              {confirm}
            </Button>
            <Button isSmall autoFocus onClick={onKeep}>
              {keep}
            </Button>
          </div>
        </>
      )}
    </div>
  );
}
