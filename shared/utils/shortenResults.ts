import type { ToolCall, ToolResult, Unfinished, UnifiedMessage } from '../types/unifiedMessage';

/** Characters of what a tool answered, from both ends. A file that an agent has read may be of any size. */
const SHOWN_RESULT = 4000;

/** Changes the records themselves, before they go to the page. */
export function shortenResults(
  messages: readonly UnifiedMessage[],
  { strayCalls, strayResults }: Unfinished,
): void {
  for (const { segments } of messages) {
    for (const segment of segments) if (segment.type === 'tool_call') shortenCall(segment.tool);
  }
  for (const [, calls] of strayCalls) calls.forEach(shortenCall);
  for (const [, result] of strayResults) shorten(result);
}

function shortenCall({ result, childToolCalls = [] }: ToolCall): void {
  if (result) shorten(result);
  childToolCalls.forEach(shortenCall);
}

function shorten(result: ToolResult): void {
  const { content } = result;
  if (content.length <= SHOWN_RESULT) return;
  result.content = `${content.slice(0, SHOWN_RESULT / 2)}\n…\n${content.slice(-SHOWN_RESULT / 2)}`;
}
