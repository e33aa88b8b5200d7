import type { ToolCall, UnifiedMessage } from '../types/unifiedMessage';

/** Characters of what a tool answered, from both ends. A file that an agent has read may be of any size. */
const SHOWN_RESULT = 4000;

/** Changes the message itself, before it goes to the page. */
export function shortenResults({ segments }: UnifiedMessage): void {
  const shorten = ({ result, childToolCalls = [] }: ToolCall) => {
    if (result && result.content.length > SHOWN_RESULT) {
      const { content } = result;
      result.content = `${content.slice(0, SHOWN_RESULT / 2)}\n…\n${content.slice(-SHOWN_RESULT / 2)}`;
    }
    childToolCalls.forEach(shorten);
  };
  for (const segment of segments) if (segment.type === 'tool_call') shorten(segment.tool);
}
