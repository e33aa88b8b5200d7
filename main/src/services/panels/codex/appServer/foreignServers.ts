import { z } from 'zod';
import type { CodexAppServerClient } from './client';

const userConfig = z.object({
  config: z.object({ mcp_servers: z.record(z.string(), z.unknown()).nullish() }),
});

/** For an agent that is to have none of the tools that the user has set up in Codex: each server, switched off. */
export async function foreignServersOff(
  client: Pick<CodexAppServerClient, 'sendRequest'>,
): Promise<Record<string, { enabled: false }>> {
  const answer = userConfig.parse(await client.sendRequest('config/read', {}));
  const names = Object.keys(answer.config.mcp_servers ?? {});
  return Object.fromEntries(names.map((name) => [name, { enabled: false }]));
}
