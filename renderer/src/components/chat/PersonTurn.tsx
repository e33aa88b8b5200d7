import { Button } from '../basics/Button';
import { timeOfDay } from '../time';

interface PersonTurnProps {
  text: string;
  sentAt: number;
  /** The same in other words than the time of day. */
  at?: string;
  /** Names of what went with it. */
  files?: readonly string[];
  /** Waits for the turn before it. */
  isQueued?: boolean;
  /** Why it did not arrive. */
  failure?: string;
  onSendAgain?: () => void;
}

export function PersonTurn(props: PersonTurnProps) {
  const { text, sentAt, at = timeOfDay(sentAt), files = [], isQueued, failure, onSendAgain } = props;
  return (
    <div className="me">
      <time className="mg">{at}</time>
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
