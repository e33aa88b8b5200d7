/*
 * Puts one question to Codex through its app server and returns the text or, with a schema, a
 * parsed value. `run` races `converse` against a deadline; `converse` shakes hands, checks the
 * account, opens a thread, starts the turn and then waits for `end`, which the listeners settle.
 * The client given to `run` must have been made with the `listeners` of the same object, or no
 * event would ever reach the turn. `strict` and `withoutNulls` belong together: the first makes
 * optional fields nullable, the second takes the nulls out of the answer.
 */
import { isRecord } from '../../../../../shared/utils/isRecord';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { makeDeadline, raceAbort } from '../../../utils/deadline';
import { resolveAgentModelAlias } from '../agentModelContext';
import { requireCodexChatGptAccount } from './appServer/account';
import type { CodexAppServerClient, CodexAppServerClientOptions, InitializeParams } from './appServer/client';
import { formatTurnError } from './appServer/eventProjector';
import { foreignServersOff } from './appServer/foreignServers';
import { handleIsolationRequest } from './appServer/isolationPolicy';
import { CodexAppServerTurnSession, type TurnSessionEvent } from './appServer/turnSession';
import { ISOLATED_FEATURES } from './codexRunConfig';

export interface CodexQuestion {
  prompt: string;
  /** Where it may look around. It can write nothing. */
  cwd: string;
  model?: string;
  /** Of plain objects, lists, texts and flags. The answer then keeps to it. */
  schema?: Record<string, unknown>;
  /**
   * Counts from the call of `run` and covers the handshake, the account check and the turn
   * together.
   */
  timeoutMs: number;
  signal?: AbortSignal;
}

export interface CodexAnswer {
  text: string;
  /** Undefined without a schema. */
  structured?: unknown;
}

const HOW_TO_READ =
  'You can read files and change none. Where you are told to use the tools Read, Grep and Glob, use shell commands such as cat, rg and ls.';

/** One question in a conversation that nobody keeps. The process is started with its listeners. */
export class CodexQuestionTurn {
  /**
   * Each finished message replaces the one before it, so remarks made between tool calls are lost
   * and the last message is the answer.
   */
  private text = '';
  private resolve!: () => void;
  private reject!: (error: Error) => void;
  /**
   * It has to stay below `resolve` and `reject`: with standard class fields, declarations that
   * came after it would set both back to undefined. It settles once, so an exit after the answer
   * changes nothing.
   */
  private readonly end = new Promise<void>((resolve, reject) => {
    this.resolve = resolve;
    this.reject = reject;
  });
  private session: CodexAppServerTurnSession | undefined;

  readonly listeners: Pick<
    CodexAppServerClientOptions,
    'onNotification' | 'onServerRequest' | 'onError' | 'onExit'
  > = {
    // Notifications that come before `converse` has made the session are dropped.
    onNotification: (notification) => this.session?.handleNotification(notification),
    onServerRequest: (request) => void handleIsolationRequest(request),
    onError: (error) => this.reject(error),
    onExit: () => this.reject(new Error('Codex has ended before it answered.')),
  };

  constructor(private readonly question: CodexQuestion) {
    // Whoever awaits `end` still gets the error, since this handler sits on a branch of its own.
    this.end.catch(() => {}); // it may come before anybody waits for it
  }

  async run(client: CodexAppServerClient, self: InitializeParams): Promise<CodexAnswer> {
    const { schema, timeoutMs, signal } = this.question;
    const deadline = makeDeadline(timeoutMs, signal);
    try {
      // `converse` does not get the signal, so giving up the wait does not end the process; that
      // is left to the caller.
      await raceAbort(this.converse(client, self), deadline.controller.signal);
      const { text } = this;
      return { text, ...(schema && { structured: withoutNulls(JSON.parse(text)) }) };
    } catch (error) {
      // An abort through `signal` and errors of Codex pass unchanged. Only a timeout is reworded,
      // with the first error as its cause.
      if (!deadline.didTimeOut()) throw error;
      throw new Error(`Codex did not answer within ${timeoutMs} ms.`, { cause: error });
    } finally {
      deadline.cleanup();
    }
  }

  private async converse(client: CodexAppServerClient, self: InitializeParams): Promise<void> {
    const { prompt, cwd, schema } = this.question;
    const model = resolveAgentModelAlias('codex', this.question.model);
    const session = new CodexAppServerTurnSession(client, { onEvent: (event) => this.follow(event) });
    this.session = session;
    await session.initialize(self);
    requireCodexChatGptAccount(await client.sendRequest('account/read', { refreshToken: false }));
    // The two shell features come after the spread and so win over `ISOLATED_FEATURES`. The
    // read-only sandbox keeps commands from writing, and with `never` no approval can widen it.
    await session.startThread(
      withoutAbsent({
        cwd,
        model,
        sandbox: 'read-only',
        approvalPolicy: 'never',
        ephemeral: true,
        developerInstructions: HOW_TO_READ,
        config: {
          features: { ...ISOLATED_FEATURES, shell_tool: true, unified_exec: true },
          web_search: 'disabled',
          mcp_servers: await foreignServersOff(client),
        },
      }),
    );
    await session.startTurn(prompt, schema ? { outputSchema: strict(schema) } : {});
    await this.end;
  }

  /**
   * Relies on the message being completed before the turn is, for `run` reads `text` as soon as
   * `end` resolves.
   */
  private follow(event: TurnSessionEvent): void {
    if (event.type === 'item.completed' && event.item.type === 'agentMessage') this.text = event.item.text;
    if (event.type === 'turn.failed') this.reject(new Error(formatTurnError(event.error)));
    if (event.type === 'turn.completed') this.resolve();
  }
}

/** The vendor takes only schemas that require every field. One that may be absent is null then. */
export function strict(schema: Record<string, unknown>): Record<string, unknown> {
  // With `decision` required and `guidance` not, `decision` keeps its schema, `guidance` becomes
  // `anyOf` its own schema and null, and both are listed in `required`.
  const { properties, items, required } = schema;
  if (isRecord(items)) return { ...schema, items: strict(items) };
  if (!isRecord(properties)) return schema;
  const needed: unknown[] = Array.isArray(required) ? required : [];
  const fields = Object.entries(properties).map(([name, field]) => {
    const own = strict(isRecord(field) ? field : {});
    return [name, needed.includes(name) ? own : { anyOf: [own, { type: 'null' }] }] as const;
  });
  return {
    ...schema,
    properties: Object.fromEntries(fields),
    required: Object.keys(properties),
    additionalProperties: false,
  };
}

/**
 * Turns `{"decision":"fail","guidance":null}` into `{ decision: 'fail' }`. Nulls that are entries
 * of a list stay, so the others keep their places.
 */
function withoutNulls(answer: unknown): unknown {
  if (Array.isArray(answer)) return answer.map(withoutNulls);
  if (!isRecord(answer)) return answer;
  const filled = Object.entries(answer).filter(([, value]) => value !== null);
  return Object.fromEntries(filled.map(([name, value]) => [name, withoutNulls(value)]));
}
