import { CornerDownRight, X } from 'lucide-react';
import { Button } from '../basics/Button';

interface QueuedMessageProps {
  text: string;
  onSendNow: () => void;
  onRemove: () => void;
}

/** A message that waits above the composer for the turn to end. */
export function QueuedMessage({ text, onSendNow, onRemove }: QueuedMessageProps) {
  return (
    <div className="queued">
      <CornerDownRight aria-hidden />
      <span className="cut grow">{text}</span>
      <span className="dim wide-only">sent when this turn ends</span>
      <Button look="bare" isSmall keys="mod+shift+enter" onClick={onSendNow}>
        Send now
      </Button>
      <Button look="bare" isSmall icon={X} aria-label="Remove" onClick={onRemove} />
    </div>
  );
}
