import type { ReactNode } from 'react';
import { Mark } from './Mark';

/** Below the entry it refuses. Never red: nobody waits for the person here. */
export function EntryError({ id, children }: { id?: string; children: ReactNode }) {
  return (
    <p className="err" id={id}>
      <Mark kind="block" label="Cannot be saved" />
      <span>{children}</span>
    </p>
  );
}
