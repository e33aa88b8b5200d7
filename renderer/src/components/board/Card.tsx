import { Pencil } from 'lucide-react';
import { Mark, type MarkKind } from '../basics/Mark';
import { classes } from '../classes';
import { type IdeaPart, IdeaParts } from './IdeaParts';

interface CardProps {
  /** "TASK-642" */
  reference: string;
  priority?: string;
  title: string;
  about?: string;
  mark?: MarkKind;
  parts?: readonly IdeaPart[];
  isOpen?: boolean;
  /** Proposed, and in pencil until somebody approves it. */
  isDraft?: boolean;
  onOpen?: () => void;
}

export function Card({ reference, priority, title, about, mark, parts, isOpen, isDraft, onOpen }: CardProps) {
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
        {mark && <Mark kind={mark} />}
        {isDraft && <Pencil aria-hidden />}
      </span>
      <b>{title}</b>
      {about && <span className="m cut">{about}</span>}
      {parts && <IdeaParts parts={parts} />}
    </button>
  );
}
