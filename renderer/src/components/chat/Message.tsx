import type { ReactNode } from 'react';
import { classes } from '../classes';
import { timeOfDay } from '../time';

/** A turn in the narrow chat pane, where times stand above. */
export function Message({ at, isMine, children }: { at: number; isMine?: boolean; children: ReactNode }) {
  return (
    <div className={classes('msg', isMine && 'mine')}>
      <time>{timeOfDay(at)}</time>
      <div>{children}</div>
    </div>
  );
}
