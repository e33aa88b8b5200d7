import { homedir } from 'node:os';
import type { Query } from '@anthropic-ai/claude-agent-sdk';
import { makeDeadline } from '../../utils/deadline';
import { shellPathKnown } from '../../utils/shellPath';
import { type Environment, stampSpawnMarker } from '../../utils/spawnMarker';
import { loadSdkQuery } from '../panels/claude/sdkQuery';

const ANSWER_TIMEOUT_MS = 20_000;

export interface ClaudeAgentAccess {
  /** The user's `claude`; undefined where there is none to ask. */
  findExecutable: () => string | undefined;
  /** What agents run in. */
  environment: () => Environment | Promise<Environment>;
}

/**
 * Asks the user's `claude` something that needs no turn, such as what its account may use. A process of its own
 * answers and ends before this resolves.
 */
export async function askClaude<Answer>(
  { findExecutable, environment }: ClaudeAgentAccess,
  question: (agent: Query) => Promise<Answer>,
): Promise<Answer> {
  await shellPathKnown();
  const executable = findExecutable();
  if (!executable) throw new Error('Claude Code was not found on this computer.');
  const query = await loadSdkQuery();
  let endInput = () => {};
  const noPrompt = new Promise<IteratorReturnResult<undefined>>((resolve) => {
    endInput = () => resolve({ done: true, value: undefined });
  });
  const deadline = makeDeadline(ANSWER_TIMEOUT_MS);
  const agent = query({
    prompt: { [Symbol.asyncIterator]: () => ({ next: () => noPrompt }) },
    options: {
      cwd: homedir(),
      pathToClaudeCodeExecutable: executable,
      env: stampSpawnMarker(await environment()),
      // Its login may stand in the user's settings; their tool servers and hooks have no part in this.
      settingSources: ['user'],
      settings: { disableAllHooks: true },
      settingsDelivery: 'argv', // no secret, and older agents read nothing else
      strictMcpConfig: true,
      persistSession: false,
      abortController: deadline.controller,
    },
  });
  try {
    return await question(agent);
  } finally {
    endInput();
    await untilGone(agent);
    deadline.cleanup();
  }
}

async function untilGone(agent: Query): Promise<void> {
  try {
    for await (const _message of agent);
  } catch {
    // However it ended, it has answered, or the question has failed already.
  }
}
