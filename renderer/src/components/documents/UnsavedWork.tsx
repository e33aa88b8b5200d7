import type { ReactNode } from 'react';
import { Button } from '../basics/Button';

interface UnsavedWorkProps {
  /** "Revision 8", "2 lines added, 1 removed" */
  what: string;
  /** What saving it means. */
  children: ReactNode;
  /** An entry is wrong: "Fix 1 step to save". */
  disabledBecause?: string;
  onSave: () => void;
  onDiscard: () => void;
}

/** What the person has changed and not yet saved, at the foot of its sheet. */
export function UnsavedWork({ what, children, disabledBecause, onSave, onDiscard }: UnsavedWorkProps) {
  return (
    <div className="strip mine" role="group" aria-label="Unsaved changes">
      <b>{what}</b>
      <span className="grow cut">{children}</span>
      <Button look="bare" isSmall onClick={onDiscard}>
        Discard
      </Button>
      <Button
        look={disabledBecause ? undefined : 'main'}
        isSmall
        keys="mod+s"
        disabledBecause={disabledBecause}
        onClick={onSave}
      >
        {disabledBecause ?? 'Save'}
      </Button>
    </div>
  );
}
