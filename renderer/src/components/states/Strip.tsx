import type { ReactNode } from 'react';
import { Mark, type MarkKind } from '../basics/Mark';
import { classes } from '../classes';

interface StripProps {
  mark: MarkKind;
  /** Somebody has to act on it. */
  isUrgent?: boolean;
  children: ReactNode;
  action?: ReactNode;
}

/** One sentence across the top of a sheet about all that is below it. */
export function Strip({ mark, isUrgent, children, action }: StripProps) {
  return (
    <div className={classes('strip', isUrgent && 'red')} role="status">
      <Mark kind={mark} />
      <span className="grow">{children}</span>
      {action}
    </div>
  );
}
