import { memo } from 'react';
import { Markdown } from '../documents/Markdown';

interface AgentTurnProps {
  text: string;
  /** When it came, where one may read it much later. */
  at?: string;
  /** Still being written. Its end is read out, not every word of it. */
  isStreaming?: boolean;
  isStopped?: boolean;
}

export const AgentTurn = memo(function AgentTurn({ text, at, isStreaming, isStopped }: AgentTurnProps) {
  return (
    <div className="agent" aria-busy={isStreaming || undefined}>
      <span className="mg">{at}</span>
      <div>
        <Markdown text={text} />
        {isStopped && <small>Stopped here</small>}
      </div>
    </div>
  );
});
