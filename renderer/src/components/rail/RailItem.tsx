import type { ComponentProps, ReactNode } from 'react';
import { Mark, type MarkKind } from '../basics/Mark';
import { classes } from '../classes';

interface RailItemProps {
  /** For whoever has to know which item an event is about. */
  itemId?: string;
  mark: MarkKind;
  /** Where the usual word would mislead. */
  markLabel?: string;
  lastOutputAt?: number;
  isCalm?: boolean;
  title: string;
  /** A time or line counts, at the right. */
  meta?: ReactNode;
  /** Who works on what. */
  about?: ReactNode;
  isOpen?: boolean;
  /** Something here was not seen yet. */
  isUnseen?: boolean;
  onOpen: () => void;
  /** What makes it movable by the pointer. */
  drag?: Pick<ComponentProps<'button'>, 'draggable' | 'onDragStart' | 'onDragEnd' | 'onDragOver' | 'onDrop'>;
}

export function RailItem({ itemId, isOpen, isUnseen, onOpen, drag, ...content }: RailItemProps) {
  return (
    <button
      type="button"
      data-item={itemId}
      className={classes('item', isOpen && 'on', isUnseen && 'unread')}
      aria-current={isOpen || undefined}
      onClick={onOpen}
      {...drag}
    >
      <RailItemContent {...content} />
    </button>
  );
}

type RailItemContentProps = Omit<RailItemProps, 'itemId' | 'isOpen' | 'isUnseen' | 'onOpen' | 'drag'>;

export function RailItemContent(props: RailItemContentProps) {
  const { mark, markLabel, lastOutputAt, isCalm, title, meta, about } = props;
  return (
    <>
      <Mark kind={mark} label={markLabel} lastOutputAt={lastOutputAt} isCalm={isCalm} />
      <b className="cut">{title}</b>
      {meta !== undefined && <span className="meta">{meta}</span>}
      {about !== undefined && <span className="about cut">{about}</span>}
    </>
  );
}
