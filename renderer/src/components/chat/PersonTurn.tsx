import { Button } from '../basics/Button';
import { timeOfDay } from '../time';

interface PersonTurnProps {
  text: string;
  sentAt: number;
  /** Names of what went with it. */
  files?: readonly string[];
  /** Waits for the turn before it. */
  isQueued?: boolean;
  /** Why it did not arrive. */
  failure?: string;
  onSendAgain?: () => void;
}

export function PersonTurn({ text, sentAt, files = [], isQueued, failure, onSendAgain }: PersonTurnProps) {
  return (
    <div className="me">
      <time className="mg">{timeOfDay(sentAt)}</time>
      <div>
        {text}
        {files.length > 0 && <small>With {files.join(', ')}</small>}
        {isQueued && <small>Queued, sent when this turn ends</small>}
        {failure && (
          <small>
            {failure}{' '}
            {onSendAgain && (
              <Button look="bare" isSmall onClick={onSendAgain}>
                Send again
              </Button>
            )}
          </small>
        )}
      </div>
    </div>
  );
}
