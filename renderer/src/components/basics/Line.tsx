import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { classes } from '../classes';
import { Mark, type MarkKind } from './Mark';

interface LineProps {
  mark?: MarkKind;
  icon?: LucideIcon;
  /** What the mark says, where its usual word would mislead. */
  label?: string;
  isCalm?: boolean;
  /** In work right now. */
  isCurrent?: boolean;
  isOver?: boolean;
  meta?: ReactNode;
  children: ReactNode;
}

/** One fact a line: what it is, how it stands, and a word at the right. */
export function Line({ mark, icon: Icon, label, isCalm, isCurrent, isOver, meta, children }: LineProps) {
  return (
    <div className={classes('line', isCurrent && 'now', isOver && 'off')}>
      {mark && <Mark kind={mark} label={label} isCalm={isCalm} />}
      {Icon && <Icon aria-hidden className="dim" />}
      <span className="cut">{children}</span>
      {meta !== undefined && <span className="meta">{meta}</span>}
    </div>
  );
}
