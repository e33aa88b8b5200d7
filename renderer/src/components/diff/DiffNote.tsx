import { Button } from '../basics/Button';

interface DiffNoteProps {
  text: string;
  /** Sent notes stay where they were written, and can no longer be changed. */
  isSent?: boolean;
  onEdit?: () => void;
}

/** What the person says about a line. */
export function DiffNote({ text, isSent, onEdit }: DiffNoteProps) {
  return (
    <div className="note">
      <b>You</b>
      <span className="grow">{text}</span>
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
