import { Button } from '../basics/Button';

interface DiffNoteProps {
  text: string;
  /** The line it was written on, once that is gone. */
  line?: string;
  /** Sent notes stay where they were written, and can no longer be changed. */
  isSent?: boolean;
  onEdit?: () => void;
}

/** What the person says about a line. */
export function DiffNote({ text, line, isSent, onEdit }: DiffNoteProps) {
  return (
    <div className="note">
      <b>You</b>
      <span className="grow">
        {text}
        {line !== undefined && (
          <small className="dim">On a line that is gone: {line || 'an empty one'}</small>
        )}
      </span>
      {isSent ? (
        <span className="dim">sent</span>
      ) : (
        <Button look="bare" isSmall onClick={onEdit}>
          Edit
        </Button>
      )}
    </div>
  );
}
