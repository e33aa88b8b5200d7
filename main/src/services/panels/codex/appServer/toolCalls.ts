/*
 * Turns a thread item into a tool call with a name, an input, a result and an error flag. The
 * item's type selects the mapping. Commands and file changes then pass through orDenied, which
 * replaces their outcome if they were declined, and textOf gathers the text of an MCP result.
 * Messages, reasoning, plans and raw items yield undefined.
 */
import { HALVORAN_MCP_SERVER_NAME } from '../../../../../../shared/agents/agentToolNames';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import { commandInside } from './commandInside';
import type { ThreadItem } from './protocol';

export interface ToolCall {
  id: string;
  name: string;
  input: Record<string, unknown>;
  result: string;
  isError: boolean;
}

type ItemOf<Type extends ThreadItem['type']> = Extract<ThreadItem, { type: Type }>;

/** The call for which an item stands, under the names that the transcript knows; undefined for what is said. */
export function toolCallOf(item: ThreadItem): ToolCall | undefined {
  switch (item.type) {
    case 'commandExecution': {
      const input = { command: commandInside(item.command) };
      // A null exit code is not 0 either, so a command without one counts as an error.
      const outcome = { result: item.aggregatedOutput ?? '', isError: item.exitCode !== 0 };
      return orDenied(item, { id: item.id, name: 'Bash', input, ...outcome });
    }
    case 'fileChange': {
      const isError = item.status !== 'completed';
      const result = isError ? 'The changes could not be applied.' : '';
      return orDenied(item, { id: item.id, name: 'Edit', input: { changes: item.changes }, result, isError });
    }
    // The tools of Halvoran's own server keep their bare names. Others get a prefix: tool "read"
    // of server "files" becomes "mcp__files__read".
    case 'mcpToolCall':
      return {
        id: item.id,
        name: item.server === HALVORAN_MCP_SERVER_NAME ? item.tool : `mcp__${item.server}__${item.tool}`,
        input: item.arguments,
        result: item.error?.message ?? textOf(item),
        isError: item.status !== 'completed',
      };
    case 'collabAgentToolCall': {
      // The first line of the trimmed prompt: "Find it\nThen mend it" gives "Find it", and null
      // gives an empty text.
      const [description = ''] = (item.prompt ?? '').trim().split('\n');
      const isError = item.status !== 'completed';
      return { id: item.id, name: 'Agent', input: { description }, result: item.status, isError };
    }
    case 'webSearch':
      return { id: item.id, name: 'WebSearch', input: { query: item.query }, result: '', isError: false };
    default:
      return undefined;
  }
}

/** Said as Claude says it, by which the page tells a refusal from a failure. */
function orDenied({ status }: { status: string }, call: ToolCall): ToolCall {
  if (status !== 'declined') return call;
  return { ...call, result: `Permission to use ${call.name} has been denied.`, isError: true };
}

function textOf({ result }: ItemOf<'mcpToolCall'>): string {
  // Blocks without a text are skipped, and a null result gives an empty text.
  const texts = (result?.content ?? []).flatMap((block) =>
    isRecord(block) && typeof block['text'] === 'string' ? block['text'] : [],
  );
  return texts.join('\n');
}
