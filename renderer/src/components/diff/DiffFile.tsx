import { Counts } from '../basics/Counts';
import { Mark } from '../basics/Mark';
import { classes } from '../classes';
import { PathText } from '../PathText';

interface DiffFileProps {
  name: string;
  path: string;
  added: number;
  removed: number;
  isOpen: boolean;
  isSeen: boolean;
  /** Both sides changed the same lines, and nobody has settled it yet. */
  isConflicted?: boolean;
  onOpen: () => void;
  onSeen: (isSeen: boolean) => void;
}

/** A file in the list beside the diff, with a box to tick once it was read. */
export function DiffFile(props: DiffFileProps) {
  const { name, path, added, removed, isOpen, isSeen, isConflicted, onOpen, onSeen } = props;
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
        {isConflicted && <Mark kind="block" label="Conflict" />}
        <span className="cut grow">
          <PathText path={name} />
        </span>
        <span className="nn">
          <Counts added={added} removed={removed} />
        </span>
      </button>
    </div>
  );
}
