import { memo, useState } from 'react';
import { Button } from '../basics/Button';
import { splitBlocks } from '../documents/blocks';
import { FinishedMarkdown, Markdown } from '../documents/Markdown';
import { inBytes } from '../words';

/** Characters. The page would stand still for seconds while it reads and sets a text of some megabytes. */
const LONGEST_TEXT = 100_000;
const STRETCH = 50_000;

interface AgentTurnProps {
  text: string;
  /** When it came, where one may read it much later. */
  at?: string;
  /** Still being written. Its end is read out, not every word of it. */
  isStreaming?: boolean;
  isStopped?: boolean;
}

export const AgentTurn = memo(function AgentTurn({ text, at, isStreaming, isStopped }: AgentTurnProps) {
  const [count, setCount] = useState(1);
  const isLong = text.length > LONGEST_TEXT;
  const shown = isLong ? text.slice(0, count * STRETCH) : text;
  const left = text.length - shown.length;
  return (
    <div className="agent" aria-busy={isStreaming || undefined}>
      <span className="mg">{at}</span>
      <div>
        {isStreaming || isLong ? (
          // What stands above is not read again with all that follows.
          splitBlocks(shown).map((block, index) => <Markdown key={index} text={block} />)
        ) : (
          <FinishedMarkdown text={text} />
        )}
        {left > 0 && (
          <Button isSmall aria-expanded={false} onClick={() => setCount(count + 1)}>
            Read on, {inBytes(left)} are left
          </Button>
        )}
        {isStopped && <small>Stopped here</small>}
      </div>
    </div>
  );
});
