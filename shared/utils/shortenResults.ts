import type { ToolCall, Unfinished, UnifiedMessage } from '../types/unifiedMessage';

/** Characters of what a tool answered, from both ends. A file that an agent has read may be of any size. */
const SHOWN_RESULT = 4000;

/** Changes the records themselves, before they go to the page. */
export function shortenResults(messages: readonly UnifiedMessage[], { strayCalls }: Unfinished): void {
  const shorten = ({ result, childToolCalls = [] }: ToolCall) => {
    if (result && result.content.length > SHOWN_RESULT) {
      const { content } = result;
      result.content = `${content.slice(0, SHOWN_RESULT / 2)}\n…\n${content.slice(-SHOWN_RESULT / 2)}`;
    }
    childToolCalls.forEach(shorten);
  };
  for (const { segments } of messages) {
    for (const segment of segments) if (segment.type === 'tool_call') shorten(segment.tool);
  }
  for (const [, calls] of strayCalls) calls.forEach(shorten);
}
