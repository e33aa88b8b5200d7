/*
 * Carries the page's requests to the facade for agents that run elsewhere, and turns its failures
 * into something the page can show. The facade comes from the context and may be absent: status,
 * lists and pairing then answer with an empty value, reads of a single agent throw, and changes
 * answer with a refusal. `run` wraps the changes and returns expected failures as values, whose
 * codes `codeOf` picks from three tables. `query` wraps the reads of one agent, and `markRead`
 * too, and throws tRPC errors instead. The subscriptions go past the facade and listen to the
 * shared event emitter.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import type { FeatureAnswer } from '../../../../../shared/types/featureAnswer';
import {
  AGENT_VENDORS,
  BRIDGE_TRANSPORTS,
  CONTROL_VERBS,
  CREDENTIAL_VENDORS,
  DISABLED_PERSISTENT_AGENTS_STATUS,
  isValidAgentName,
  isValidLink,
  PERSISTENT_AGENT_HANDLE_RE,
  PERSISTENT_AGENT_MAX_LINKS,
  PERSISTENT_AGENT_MAX_MESSAGE_BYTES,
  type PersistentAgentsChange,
  type PersistentAgentThreadEvent,
} from '../../../../../shared/types/persistentAgents';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import type { ConnectorErrorKind } from '../../persistentAgents';
import type { RpcContext } from '../context';
import type { PersistentAgentsFacade } from '../contracts/persistentAgents';
import { PERSISTENT_AGENTS_CHANNEL, persistentAgentEvents, persistentAgentThreadChannel } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

const TURNED_OFF = 'Agents & Environments is turned off.';
/**
 * Used when the context has no facade. `TURNED_OFF` is for a facade that is there but refuses
 * because the feature is disabled, and only if its error brings no message.
 */
const NOT_RUNNING = 'Agents & Environments is not running.';
/**
 * How many entries a thread or an activity list asks for when the caller names no limit.
 */
const THREAD_PAGE = 50;

/** By the name of the error. An input that is too large has a code of its own. */
const CORE_CODES = {
  AgentNotFoundError: 'agent_not_found',
  AgentNotSendableError: 'not_sendable',
  ConnectionNotFoundError: 'connection_gone',
  ConnectorNotRegisteredError: 'connector_unavailable',
  ConnectorUnavailableError: 'connector_unavailable',
  ControlNotSupportedError: 'control_not_supported',
  PairingNotSupportedError: 'pairing_not_supported',
  SwapInProgressError: 'switch_in_progress',
  NoSwapInProgressError: 'no_switch',
  InvalidAgentInputError: 'invalid_input',
  HandleTakenError: 'handle_taken',
  CredentialNotFoundError: 'credential_not_found',
  PersistentAgentsDisabledError: 'feature_disabled',
} as const;

/**
 * One code for each kind of connector failure; `satisfies` makes the compiler demand an entry when
 * a kind is added. Several kinds may share a code, as `not_found` and `revoked` do. A `permanent`
 * failure maps to the code `unknown`, not to undefined, so it is still answered as a refusal and
 * not thrown.
 */
const CONNECTOR_CODES = {
  auth: 'auth_rejected',
  device_auth: 'device_revoked',
  paused: 'connector_unavailable',
  upgrade_required: 'upgrade_required',
  rate_limited: 'rate_limited',
  retryable: 'service_unavailable',
  not_found: 'connection_gone',
  revoked: 'connection_gone',
  invalid: 'invalid_input',
  conflict: 'conflict',
  permanent: 'unknown',
} as const satisfies Record<ConnectorErrorKind, string>;

/** Where the code of the failure says more than its kind. */
const NARROWER_CODES = {
  'invalid message_too_large': 'too_large',
  'conflict connection_limit': 'connection_limit',
  'paused signed_out': 'signed_out',
  'paused locked': 'locked',
  'paused needs_sign_in': 'needs_sign_in',
  'paused needs_update': 'upgrade_required',
  'paused disabled': 'feature_disabled',
} as const;

type CodeIn<Table> = Table[keyof Table];
/**
 * Derived from the tables, so a code added to one of them becomes part of the type of every answer
 * that `run` gives.
 */
type RefusalCode = CodeIn<typeof CORE_CODES> | CodeIn<typeof CONNECTOR_CODES> | CodeIn<typeof NARROWER_CODES>;

const id = z.string().min(1);
/**
 * The base that other inputs extend. Being strict, it refuses a key it does not know, and the
 * inputs built from it do the same.
 */
const ofAgent = z.strictObject({ agentId: id });
const ofConnection = z.strictObject({ connectionId: id });
/**
 * Shared by new credentials, by rotation and by a native connection that brings its own key. An
 * empty secret is refused here, before the facade is called.
 */
const secret = z.string().min(1).max(10_000);
/**
 * The `kind` decides which fields are allowed. A bridge names its transport and takes no
 * credential; a native connection needs one, either new with its secret or an existing one by its
 * id. The values in `remote` are not checked here, only that it is an object with string keys.
 */
const connection = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('bridge'),
    connectorId: id,
    transport: z.enum(BRIDGE_TRANSPORTS),
    label: z.string().optional(),
  }),
  z.strictObject({
    kind: z.literal('native'),
    connectorId: id,
    remote: z.record(z.string(), z.unknown()),
    credential: z.discriminatedUnion('mode', [
      z.strictObject({ mode: z.literal('new'), label: z.string(), secret }),
      z.strictObject({ mode: z.literal('existing'), credentialId: id }),
    ]),
  }),
]);
/**
 * Name and handle are checked here, so a bad one fails as a bad request and never gets as far as
 * `run`. A handle that is well formed but already taken passes, and comes back from the facade as
 * `handle_taken`.
 */
const newAgent = z.strictObject({
  displayName: z.string().refine(isValidAgentName, 'Keep the name under 80 characters.'),
  vendor: z.enum(AGENT_VENDORS),
  handle: z
    .string()
    .regex(PERSISTENT_AGENT_HANDLE_RE, 'Use lowercase letters, digits and dashes for the handle.')
    .optional(),
  githubLogin: z.string().optional(),
});
/**
 * The limit counts bytes in UTF-8 and not characters, so `é` counts as two and a text can be
 * refused although its length in characters is below the limit. Empty text passes this check. Each
 * link is checked by itself and their number separately.
 */
const message = ofAgent.extend({
  text: z
    .string()
    .refine(
      (text) => new TextEncoder().encode(text).length <= PERSISTENT_AGENT_MAX_MESSAGE_BYTES,
      'This message is too long for this agent.',
    ),
  links: z
    .array(z.string().refine(isValidLink, 'Links must be http(s) addresses (at most 20).'))
    .max(PERSISTENT_AGENT_MAX_LINKS)
    .optional(),
});

/** Agents that run elsewhere. Changes answer with their refusals, whose messages the person reads as they stand. */
export const persistentAgentsRouter = router({
  status: protectedProcedure.query(
    ({ ctx }) => ctx.persistentAgents?.status() ?? DISABLED_PERSISTENT_AGENTS_STATUS,
  ),
  listConnectors: protectedProcedure.query(({ ctx }) => ctx.persistentAgents?.listConnectors() ?? []),
  listAgents: protectedProcedure
    .input(z.strictObject({ includeArchived: z.boolean().default(false) }).optional())
    .query(
      ({ ctx, input }) =>
        ctx.persistentAgents?.listAgents({ includeArchived: input?.includeArchived ?? false }) ?? [],
    ),
  listCredentials: protectedProcedure.query(({ ctx }) => ctx.persistentAgents?.listCredentials() ?? []),
  getPairing: protectedProcedure
    .input(ofConnection)
    .query(({ ctx, input }) => ctx.persistentAgents?.getPairing(input.connectionId) ?? null),
  getThread: protectedProcedure
    .input(ofAgent.extend({ before: id.optional(), limit: z.number().default(THREAD_PAGE) }))
    .query(({ ctx, input }) => query(ctx, (agents) => agents.getThread(withoutAbsent(input)))),
  getActivity: protectedProcedure
    .input(ofAgent.extend({ scope: z.string().optional(), limit: z.number().default(THREAD_PAGE) }))
    .query(({ ctx, input }) => query(ctx, (agents) => agents.getActivity(withoutAbsent(input)))),
  getUsage: protectedProcedure
    .input(ofAgent)
    .query(({ ctx, input }) => query(ctx, (agents) => agents.getUsage(input.agentId))),

  /** Up to and with the message, or all. */
  markRead: protectedProcedure
    .input(ofAgent.extend({ messageId: id.optional() }))
    .mutation(({ ctx, input }) => query(ctx, (agents) => agents.markRead(input.agentId, input.messageId))),
  send: protectedProcedure
    .input(message)
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.send(withoutAbsent(input)))),
  connect: protectedProcedure
    .input(z.strictObject({ agent: newAgent, connection }))
    .mutation(({ ctx, input }) =>
      run(ctx, (agents) =>
        agents.connect({
          agent: withoutAbsent(input.agent),
          connection: withoutAbsent(input.connection),
        }),
      ),
    ),
  switchConnection: protectedProcedure.input(ofAgent.extend({ connection })).mutation(({ ctx, input }) =>
    run(ctx, (agents) =>
      agents.switchConnection({
        agentId: input.agentId,
        connection: withoutAbsent(input.connection),
      }),
    ),
  ),
  cancelSwitch: protectedProcedure
    .input(ofAgent)
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.cancelSwitch(input.agentId))),
  verify: protectedProcedure
    .input(ofConnection)
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.verify(input.connectionId))),
  repairPairing: protectedProcedure
    .input(ofConnection)
    .mutation(({ ctx, input }) =>
      run(ctx, async (agents) => ({ pairing: await agents.repairPairing(input.connectionId) })),
    ),
  disconnect: protectedProcedure
    .input(ofAgent)
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.disconnect(input.agentId))),
  archiveAgent: protectedProcedure
    .input(ofAgent)
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.archiveAgent(input.agentId))),
  control: protectedProcedure
    .input(ofAgent.extend({ verb: z.enum(CONTROL_VERBS) }))
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.control(input.agentId, input.verb))),

  addCredential: protectedProcedure
    .input(z.strictObject({ vendor: z.enum(CREDENTIAL_VENDORS), label: z.string(), secret }))
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.addCredential(input))),
  rotateCredential: protectedProcedure
    .input(z.strictObject({ id, secret }))
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.rotateCredential(input))),
  /** Keys that agents need stay, unless `detach` leaves these agents without one. */
  forgetCredential: protectedProcedure
    .input(z.strictObject({ id, detach: z.boolean().default(false) }))
    .mutation(({ ctx, input }) => run(ctx, (agents) => agents.forgetCredential(input))),

  onAgentsChanged: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<PersistentAgentsChange>(persistentAgentEvents, PERSISTENT_AGENTS_CHANNEL, signal),
  ),
  onThreadEvent: protectedProcedure
    .input(ofAgent)
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      eventToAsyncIterable<PersistentAgentThreadEvent>(
        persistentAgentEvents,
        persistentAgentThreadChannel(input.agentId),
        signal,
      ),
    ),
});

/** Answers the fields of the result, or the refusal. */
async function run<Result extends object>(
  { persistentAgents }: RpcContext,
  work: (agents: PersistentAgentsFacade) => Promise<Result | void>,
): Promise<FeatureAnswer<Result, RefusalCode>> {
  // A refusal and not an exception, so the page can treat a missing feature like any other answer.
  if (!persistentAgents) return { ok: false, error: 'feature_disabled', message: NOT_RUNNING };
  try {
    // The fields of the result are laid beside `ok`: `{ pairing }` becomes `{ ok: true, pairing
    // }`. Work that returns nothing gives just `{ ok: true }`, since spreading undefined adds no
    // fields. The spread comes last, so a result must not have a field `ok` of its own.
    return { ok: true, ...((await work(persistentAgents)) as Result) };
  } catch (error) {
    const code = codeOf(error);
    // What has no code is a fault and not a refusal. It is thrown on, so that it is not shown to
    // the person as an ordinary answer.
    if (!code) throw error;
    // The message goes out unchanged, so errors that have a code need a text that a person can
    // read.
    return { ok: false, error: code, message: (error as Error).message };
  }
}

/**
 * For calls whose answer has no room for a refusal: the result is returned as it is, and failures
 * are thrown with a tRPC code. The work may answer directly or with a promise.
 */
async function query<Answer>(
  { persistentAgents }: RpcContext,
  work: (agents: PersistentAgentsFacade) => Answer | Promise<Answer>,
): Promise<Answer> {
  if (!persistentAgents) throw new TRPCError({ code: 'PRECONDITION_FAILED', message: NOT_RUNNING });
  try {
    // The `await` is needed: without it a rejected promise would leave the function before the
    // `catch` could translate it.
    return await work(persistentAgents);
  } catch (error) {
    // Errors are told apart by name, as in `codeOf`, so renaming one of these classes changes what
    // the caller gets.
    const { name, message: text } = error as Error;
    if (name === 'AgentNotFoundError' || name === 'ConnectionNotFoundError') {
      throw new TRPCError({ code: 'NOT_FOUND', message: text || 'Not found.', cause: error });
    }
    // The same code as for a missing facade, so a caller that looks only at the code sees one
    // state, and the message tells the two apart.
    if (name === 'PersistentAgentsDisabledError') {
      throw new TRPCError({ code: 'PRECONDITION_FAILED', message: text || TURNED_OFF, cause: error });
    }
    // Everything else goes on untouched, and tRPC reports it as an internal error.
    throw error;
  }
}

/** Undefined for what no caller can expect. */
export function codeOf(thrown: unknown): RefusalCode | undefined {
  const { name, reason, kind, code } = thrown as Record<string, string | undefined>;
  // Has to come before the table, which knows only the name and would answer `invalid_input`.
  if (name === 'InvalidAgentInputError' && reason === 'too_large') return 'too_large';
  if (name === 'ConnectorError') {
    // Kind and code joined by a space form the key. `paused` with `locked` gives `paused locked`
    // and so `locked`; `revoked` with a null code gives `revoked null`, which is in no table.
    const narrower = `${kind} ${code}` as keyof typeof NARROWER_CODES;
    // The narrower table is asked first, and the kind decides when it has no entry. So `paused`
    // with `blocked` ends as `connector_unavailable`.
    return NARROWER_CODES[narrower] ?? CONNECTOR_CODES[kind as ConnectorErrorKind];
  }
  // The cast only quiets the compiler. A name that is not in the table, such as `TypeError`,
  // yields undefined, and `run` relies on that to throw it on.
  return CORE_CODES[name as keyof typeof CORE_CODES];
}
