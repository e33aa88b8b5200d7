/** What the scripts have in common that Claude Code runs as its hooks. Each is a process of its own. */
import { text } from 'node:stream/consumers';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { identityFrom, ToolSocket } from '../mcpServer/bridge/toolSocket';
import { CLAUDE_HOOK_CLIENT, type RequestOutcome } from '../mcpServer/frames';
import { PANEL_ID_ENV } from './environment';

/** Claude Code writes what a hook is about on its standard input. */
export async function readHookInput(): Promise<Record<string, unknown>> {
  const input = parsedJson(await text(process.stdin));
  return isRecord(input) ? input : {};
}

/** Speaks to the program that has started the agent. Its answer may take as long as a person does. */
export function askProgram(type: string, fields: Record<string, unknown>): Promise<RequestOutcome> {
  const socket = new ToolSocket(identityFrom(process.env));
  return socket.request(type, CLAUDE_HOOK_CLIENT, { ...fields, panelId: process.env[PANEL_ID_ENV] });
}

/** For hooks that only tell something. Whether anybody hears it must not trouble the agent. */
export async function tellProgram(
  type: string,
  fieldsOf: (input: Record<string, unknown>) => Record<string, unknown> = () => ({}),
): Promise<void> {
  await askProgram(type, fieldsOf(await readHookInput()));
  process.exit(); // the connection would keep it alive
}
