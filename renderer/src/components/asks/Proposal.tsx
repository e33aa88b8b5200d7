/*
 * Shows one offer in the state its owner passes in, and holds no state itself. A click on an
 * answer goes out through onAnswer, and the look changes when a new state comes back.
 */
import { Button } from '../basics/Button';
import { Mark } from '../basics/Mark';
import { classes } from '../classes';
import { Answers } from './Answers';

/**
 * The kind decides which other fields exist, so `because` and `what` can be read after checking
 * it.
 */
type ProposalState =
  | { kind: 'open' }
  | { kind: 'working' }
  | { kind: 'done'; what: string; onUndo?: () => void }
  /** Something it speaks of has changed since. */
  | { kind: 'outdated'; because: string };

interface ProposalProps {
  question: string;
  about?: string;
  state: ProposalState;
  answers: readonly { label: string }[];
  /**
   * Gets the place in `answers` counted from 1, so the first answer is 1, not 0.
   */
  onAnswer: (number: number) => void;
}

/** What an agent offers to do. Nothing happens before the answer. */
export function Proposal({ question, about, state, answers, onAnswer }: ProposalProps) {
  // Once done, the result takes the place of the question, and Undo appears just when there is a
  // way back.
  if (state.kind === 'done') {
    return (
      <div className="prop ok row-x">
        <Mark kind="done" />
        <span className="grow">{state.what}</span>
        {state.onUndo && (
          <Button look="bare" isSmall onClick={state.onUndo}>
            Undo
          </Button>
        )}
      </div>
    );
  }
  return (
    <div className={classes('prop', state.kind === 'outdated' && 'old')}>
      <b>{question}</b>
      {about && <span className="dim">{about}</span>}
      {state.kind === 'open' && <Answers answers={answers} onAnswer={onAnswer} />}
      {state.kind === 'working' && (
        <span className="row-x">
          <Mark kind="run" label="Working" /> Working on it
        </span>
      )}
      {state.kind === 'outdated' && <span className="mid">{state.because}</span>}
    </div>
  );
}
