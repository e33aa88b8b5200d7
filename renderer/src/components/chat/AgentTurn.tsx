import { memo } from 'react';
import { splitBlocks } from '../documents/blocks';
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
        {isStreaming ? (
          // What stands above is not read again with each further word.
          splitBlocks(text).map((block, index) => <Markdown key={index} text={block} />)
        ) : (
          <Markdown text={text} />
        )}
        {isStopped && <small>Stopped here</small>}
      </div>
    </div>
  );
});
