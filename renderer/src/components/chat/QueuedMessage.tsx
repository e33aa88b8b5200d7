import { CornerDownRight, X } from 'lucide-react';
import { Button } from '../basics/Button';

interface QueuedMessageProps {
  text: string;
  /** False when the turn was cut off, after which the message waits for the person to go on. */
  isTurnUnderWay?: boolean;
  onSendNow: () => void;
  onRemove: () => void;
}

/** A message that waits above the composer for the turn to end. */
export function QueuedMessage({ text, isTurnUnderWay = true, onSendNow, onRemove }: QueuedMessageProps) {
  return (
    <div className="queued">
      <CornerDownRight aria-hidden />
      <span className="cut grow">{text}</span>
      <span className="dim wide-only">
        {isTurnUnderWay ? 'sent when this turn ends' : 'sent after your next message'}
      </span>
      <Button look="bare" isSmall keys="mod+shift+enter" onClick={onSendNow}>
        Send now
      </Button>
      <Button look="bare" isSmall icon={X} aria-label="Remove" onClick={onRemove} />
    </div>
  );
}

/** A message whose agent takes a moment to start. */
export function MessageUnderWay({ text, agent }: { text: string; agent: string }) {
  return (
    <div className="queued">
      <CornerDownRight aria-hidden />
      <span className="cut grow">{text}</span>
      <span className="dim">{agent} is starting</span>
    </div>
  );
}
