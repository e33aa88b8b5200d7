/*
 * Draws one entry of a board as a single button: a top row with reference, priority and marks,
 * then the title, a line about it and bars for its parts, as far as these are given. It holds no
 * state; what is open, picked or a draft comes in through the props, and a click goes to `onOpen`.
 */
import { Check, Pencil } from 'lucide-react';
import { Mark, type MarkKind } from '../basics/Mark';
import { classes } from '../classes';
import { type IdeaPart, IdeaParts } from './IdeaParts';

interface CardProps {
  /** "TASK-642" */
  reference: string;
  priority?: string;
  title: string;
  about?: string;
  /**
   * Without a kind no mark is drawn, and `markLabel` has no effect.
   */
  mark?: MarkKind;
  /** Where the mark's usual word would mislead. */
  markLabel?: string;
  /**
   * Only leaving it out omits the bars; an empty list still renders `IdeaParts`.
   */
  parts?: readonly IdeaPart[];
  isOpen?: boolean;
  /** Ticked, to begin something with it. */
  isPicked?: boolean;
  /** Proposed, and in pencil until somebody approves it. */
  isDraft?: boolean;
  onOpen?: () => void;
}

/**
 * On a draft the word “proposed” stands in place of `reference`.
 */
export function Card(props: CardProps) {
  const { reference, priority, title, about, mark, markLabel, parts, isOpen, isPicked, isDraft, onOpen } =
    props;
  return (
    <button
      type="button"
      className={classes('card', isOpen && 'on', isDraft && 'pencil')}
      aria-current={isOpen || undefined}
      onClick={onOpen}
    >
      <span className="top">
        <span>{isDraft ? 'proposed' : reference}</span>
        {priority && <span className="p">{priority}</span>}
        <span className="grow" />
        {isPicked && <Check className="picked" role="img" aria-label="Picked" />}
        {mark && <Mark kind={mark} label={markLabel} />}
        {isDraft && <Pencil aria-hidden />}
      </span>
      <b>{title}</b>
      {about && <span className="m cut">{about}</span>}
      {parts && <IdeaParts parts={parts} />}
    </button>
  );
}
