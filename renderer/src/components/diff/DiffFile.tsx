import { Counts } from '../basics/Counts';
import { classes } from '../classes';

interface DiffFileProps {
  name: string;
  path: string;
  added: number;
  removed: number;
  isOpen: boolean;
  isSeen: boolean;
  onOpen: () => void;
  onSeen: (isSeen: boolean) => void;
}

/** A file in the list beside the diff, with a box to tick once it was read. */
export function DiffFile({ name, path, added, removed, isOpen, isSeen, onOpen, onSeen }: DiffFileProps) {
  return (
    <div className={classes('file', isOpen && 'on')}>
      <input
        type="checkbox"
        className="box"
        aria-label={`Seen: ${name}`}
        checked={isSeen}
        onChange={({ currentTarget }) => onSeen(currentTarget.checked)}
      />
      <button type="button" title={path} aria-current={isOpen || undefined} onClick={onOpen}>
        <span className="cut grow">{name}</span>
        <span className="nn">
          <Counts added={added} removed={removed} />
        </span>
      </button>
    </div>
  );
}
