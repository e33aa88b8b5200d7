import { memo, useState } from 'react';
import { Button } from '../basics/Button';
import { splitBlocks } from '../documents/blocks';
import { Markdown } from '../documents/Markdown';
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
  const stretches = text.length > LONGEST_TEXT ? stretchesOf(text, count) : [text];
  const left = text.length - stretches.join('').length;
  return (
    <div className="agent" aria-busy={isStreaming || undefined}>
      <span className="mg">{at}</span>
      <div>
        {/* What stands above is not read again with each further word. */}
        {(isStreaming ? stretches.flatMap(splitBlocks) : stretches).map((part, index) => (
          <Markdown key={index} text={part} />
        ))}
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

const stretchesOf = (text: string, count: number): string[] =>
  Array.from({ length: count }, (_, index) => text.slice(index * STRETCH, (index + 1) * STRETCH));
