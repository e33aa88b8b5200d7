import { PenLine } from 'lucide-react';
import { Key } from '../basics/Key';

/** Looks like a field, opens the dialog that has one. A draft left there shows here. */
export function StartField({ draft, onOpen }: { draft?: string; onOpen: () => void }) {
  return (
    <button type="button" className="start" onClick={onOpen}>
      <PenLine aria-hidden />
      {draft ? (
        <span className="grow cut typed">{draft}</span>
      ) : (
        <span className="grow">Start something new</span>
      )}
      <Key of="newSession" />
    </button>
  );
}
