import { Button } from '../components/basics/Button';
import { EntryError } from '../components/basics/EntryError';
import { reasonOf } from '../data/answers';
import { type WayOut, wayOutOf } from './wayOut';

/** Why something was refused, with the way out if there is one. */
export function Refusal({ error, onLeave }: { error: unknown; onLeave?: () => void }) {
  return <RefusalText text={reasonOf(error)} wayOut={wayOutOf(error)} onLeave={onLeave} />;
}

interface RefusalTextProps {
  text: string;
  wayOut?: WayOut;
  /** What it stands in would be in the way of where the person goes. */
  onLeave?: () => void;
}

export function RefusalText({ text, wayOut, onLeave }: RefusalTextProps) {
  const goThere = () => {
    onLeave?.();
    wayOut?.run();
  };
  return (
    <EntryError>
      {text}{' '}
      {wayOut && (
        <Button look="bare" isSmall onClick={goThere}>
          {wayOut.label}
        </Button>
      )}
    </EntryError>
  );
}
