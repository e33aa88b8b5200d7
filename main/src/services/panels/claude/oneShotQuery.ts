import type { Options } from '@anthropic-ai/claude-agent-sdk';
import { buildCommandEnv } from '../../../utils/commandRunner';
import { makeDeadline } from '../../../utils/deadline';
import { shellPathKnown } from '../../../utils/shellPath';
import { stampSpawnMarker } from '../../../utils/spawnMarker';
import { explainCrash, readResult, SESSION_ERROR_FALLBACK } from './agentMessages';
import { loadSdkQuery, type SdkQuery } from './sdkQuery';

export interface OneShotQuestion {
  prompt: string;
  /** As the SDK takes them, with the executable. Without `env` the agent gets the program's own. */
  options: Omit<Options, 'abortController'>;
  timeoutMs: number;
  signal?: AbortSignal;
  /** Told of every message, also of those before a failure. */
  onMessage?: (message: unknown) => void;
  loadQuery?: () => Promise<SdkQuery>;
}

export interface OneShotAnswer {
  /** What the agent has answered by the schema of `options.outputFormat`; undefined without one. */
  structured?: unknown;
  text: string;
  /** In dollars; 0 when the agent does not say. */
  costUsd: number;
}

/** The message is the agent's own, so that callers can tell a used-up limit from a wrong question. */
export class OneShotFailure extends Error {
  override readonly name = 'OneShotFailure';

  constructor(
    message: string,
    /** "timeout", "canceled", or the agent's own word, such as "error_max_turns". */
    readonly reason: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/**
 * Asks Claude one question and ends the agent as soon as it has answered. Throws at once, before there is a
 * promise, while the user has switched Claude off.
 */
export function askClaudeOnce(question: OneShotQuestion): Promise<OneShotAnswer> {
  const { loadQuery = loadSdkQuery } = question;
  return ask(question, loadQuery());
}

/** Asks an agent that sees nothing but the question. */
export function askClaudeWithoutTools({ options, ...question }: OneShotQuestion): Promise<OneShotAnswer> {
  return askClaudeOnce({ ...question, options: { ...options, ...WITHOUT_TOOLS } });
}

const WITHOUT_TOOLS = {
  allowedTools: [],
  tools: [],
  disallowedTools: ['mcp__*'],
  settingSources: [],
  strictMcpConfig: true,
  mcpServers: {},
} satisfies Partial<Options>;

async function ask(
  { prompt, options, timeoutMs, signal, onMessage }: OneShotQuestion,
  loading: Promise<SdkQuery>,
): Promise<OneShotAnswer> {
  const query = await loading;
  await shellPathKnown();
  const deadline = makeDeadline(timeoutMs, signal);
  const env = stampSpawnMarker(options.env ?? buildCommandEnv(), options.cwd);
  try {
    const stream = query({ prompt, options: { ...options, env, abortController: deadline.controller } });
    for await (const message of stream) {
      onMessage?.(message);
      const result = readResult(message);
      if (!result) continue;
      const { subtype, structured_output, total_cost_usd } = message as Record<string, unknown>;
      if (result.isError) throw new OneShotFailure(result.text || SESSION_ERROR_FALLBACK, String(subtype));
      const costUsd = typeof total_cost_usd === 'number' ? total_cost_usd : 0;
      return { structured: structured_output, text: result.answer ?? '', costUsd };
    }
    throw new OneShotFailure('Claude ended without an answer.', 'no_answer');
  } catch (error) {
    if (deadline.didTimeOut()) {
      throw new OneShotFailure(`Claude did not answer within ${timeoutMs} ms.`, 'timeout', { cause: error });
    }
    if (signal?.aborted) throw new OneShotFailure('The question was canceled.', 'canceled', { cause: error });
    throw explainCrash(error);
  } finally {
    deadline.cleanup();
    deadline.controller.abort(); // the agent may have more to say, and nobody listens
  }
}
