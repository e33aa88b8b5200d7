import { PenLine } from 'lucide-react';
import { Key } from '../basics/Key';
import { Mark } from '../basics/Mark';

interface StartFieldProps {
  draft?: string;
  /** What is under way, and stands nowhere else yet. */
  starting?: string;
  onOpen: () => void;
}

/** Looks like a field, opens the dialog that has one. A draft left there shows here. */
export function StartField({ draft, starting, onOpen }: StartFieldProps) {
  return (
    <button type="button" className="start" onClick={onOpen}>
      {starting && !draft ? <Mark kind="run" /> : <PenLine aria-hidden />}
      {draft ? (
        <span className="grow cut typed">{draft}</span>
      ) : (
        <span className="grow cut">{starting ? `Starting ${starting}` : 'Start something new'}</span>
      )}
      <Key of="newSession" />
    </button>
  );
}
