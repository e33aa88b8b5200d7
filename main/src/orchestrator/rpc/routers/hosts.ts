/*
 * Lets the page read and change machines through `ctx.hosts`, and follow what `hostEvents` emits.
 * Mutations other than `terminalClose` pass through `ask`, directly or by way of `change`: it
 * checks that the feature is running, does the work and turns known errors into an `ok: false`
 * answer. `status`, `list` and `terminalBacklog` fall back to fixed values when there is no
 * facade, while `get` throws tRPC errors. Both ways of refusing rest on `keyOf`, which recognises
 * an error by its name.
 */
import { TRPCError } from '@trpc/server';
import { z } from 'zod';
import type { FeatureAnswer } from '../../../../../shared/types/featureAnswer';
import {
  HOST_LABEL_MAX_LENGTH,
  HOSTS_ERROR_NAMES,
  type HostsChangedEvent,
  type HostsErrorKey,
  type HostsStatus,
  type HostTerminalExitEvent,
  type PreflightProgressEvent,
  SSH_TARGET_RE,
  SSH_TARGET_REFUSAL,
} from '../../../../../shared/types/hosts';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import type { RpcContext } from '../context';
import type { HostsFacade } from '../contracts/hosts';
import { HOSTS_CHANNEL, hostEvents } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/**
 * `satisfies` stops the build when a `HostsErrorKey` has no code here, and `as const` keeps the
 * literal strings that `HostsRefusalCode` is made of. A code need not resemble its key: `killed`
 * goes out as `remote_hosts_disabled`.
 */
const CODES = {
  notFound: 'not_found',
  labelTaken: 'label_taken',
  invalidTarget: 'invalid_target',
  capAboveDetected: 'cap_above_detected',
  localImmutable: 'local_immutable',
  hasActiveWork: 'has_active_work',
  killed: 'remote_hosts_disabled',
  terminalUnavailable: 'terminal_unavailable',
  invalidLabel: 'invalid_label',
  disabled: 'feature_disabled',
} as const satisfies Record<HostsErrorKey, string>;
type HostsRefusalCode = (typeof CODES)[HostsErrorKey];

const TURNED_OFF = 'Environments is turned off.';
const NOT_COMPOSED: HostsStatus = {
  available: false,
  enabled: false,
  killed: false,
  scheduleKilled: false,
  running: false,
};
/**
 * Bounds the text of one `terminalInput` call, counted in UTF-16 units and not in bytes.
 */
const MAX_INPUT_LENGTH = 65_536;

const id = z.string().min(1);
const ofHost = z.strictObject({ id });
const ofTerminal = z.strictObject({ terminalId: id });
/**
 * Trimming comes first, so a name of nothing but spaces is refused as empty, and the facade gets
 * the trimmed text. The pattern also refuses tabs and line breaks within a name.
 */
const label = z
  .string()
  .trim()
  .min(1, 'A machine needs a name.')
  .max(HOST_LABEL_MAX_LENGTH, `A name has at most ${HOST_LABEL_MAX_LENGTH} characters.`)
  .regex(/^\P{Cc}*$/u, 'A name has no control characters.');
const sshTarget = z.string().regex(SSH_TARGET_RE, SSH_TARGET_REFUSAL);
const size = z.int().positive();

/** The user's machines. Changes answer with their refusals, whose messages the person reads as they stand. */
export const hostsRouter = router({
  status: protectedProcedure.query(({ ctx }) => ctx.hosts?.status() ?? NOT_COMPOSED),
  list: protectedProcedure
    .input(z.strictObject({ includeArchived: z.boolean().default(false) }).optional())
    .query(({ ctx, input }) => ctx.hosts?.list({ includeArchived: input?.includeArchived ?? false }) ?? []),
  get: protectedProcedure.input(ofHost).query(({ ctx, input }) => {
    // A single machine has no empty value that could stand in for it, as `[]` does for the list,
    // so a missing facade is an error here.
    if (!ctx.hosts) throw new TRPCError({ code: 'PRECONDITION_FAILED', message: TURNED_OFF });
    try {
      return ctx.hosts.get(input.id);
    } catch (error) {
      return rethrowAsRpcError(error);
    }
  }),

  add: protectedProcedure
    .input(z.strictObject({ label, sshTarget }))
    .mutation(({ ctx, input }) => ask(ctx, (hosts) => hosts.addSsh(input))),
  update: protectedProcedure
    .input(z.strictObject({ id, label: label.optional(), sshTarget: sshTarget.optional() }))
    .mutation(({ ctx, input: { id: hostId, ...patch } }) =>
      change(ctx, (hosts) => hosts.update(hostId, withoutAbsent(patch))),
    ),
  setUserCap: protectedProcedure
    .input(ofHost.extend({ cap: z.literal('cli').nullable() }))
    .mutation(({ ctx, input }) => change(ctx, (hosts) => hosts.setUserCap(input.id, input.cap))),
  runPreflight: protectedProcedure
    .input(ofHost)
    .mutation(({ ctx, input }) =>
      ask(ctx, async (hosts) => ({ result: await hosts.runPreflight(input.id) })),
    ),
  archive: protectedProcedure
    .input(ofHost)
    .mutation(({ ctx, input }) => change(ctx, (hosts) => hosts.archive(input.id))),
  setProjectDefault: protectedProcedure
    .input(z.strictObject({ projectId: z.number(), hostId: id.nullable() }))
    .mutation(({ ctx, input }) =>
      change(ctx, (hosts) => hosts.setProjectDefault(input.projectId, input.hostId)),
    ),

  terminalOpen: protectedProcedure
    .input(z.strictObject({ hostId: id }))
    .mutation(({ ctx, input }) => ask(ctx, (hosts) => hosts.terminalOpen(input.hostId))),
  terminalInput: protectedProcedure
    .input(ofTerminal.extend({ text: z.string().max(MAX_INPUT_LENGTH) }))
    .mutation(({ ctx, input }) => change(ctx, (hosts) => hosts.terminalInput(input.terminalId, input.text))),
  terminalResize: protectedProcedure
    .input(ofTerminal.extend({ cols: size, rows: size }))
    .mutation(({ ctx, input }) =>
      change(ctx, (hosts) => hosts.terminalResize(input.terminalId, input.cols, input.rows)),
    ),
  // Reading and closing is never new work, so these ask no switch.
  terminalBacklog: protectedProcedure.input(ofTerminal).query(({ ctx, input }) => {
    // Used when there is no facade or it answers null or undefined. The terminal then counts as
    // ended with an unknown exit code, so the page does not wait for more output.
    const nothing = { backlog: '', exited: true, exitCode: null };
    return { ok: true as const, ...(ctx.hosts?.terminalBacklog(input.terminalId) ?? nothing) };
  }),
  terminalClose: protectedProcedure.input(ofTerminal).mutation(({ ctx, input }) => {
    ctx.hosts?.terminalClose(input.terminalId);
    return { ok: true as const };
  }),

  onChanged: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<HostsChangedEvent>(hostEvents, HOSTS_CHANNEL, signal),
  ),
  /** Each finished check of a machine, while it is being checked. */
  onPreflightProgress: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<PreflightProgressEvent>(hostEvents, 'preflightProgress', signal),
  ),
  onTerminalExit: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<HostTerminalExitEvent>(hostEvents, 'terminalExit', signal),
  ),
});

/** Answers the fields of the result, or the refusal. */
async function ask<Result extends object>(
  { hosts }: RpcContext,
  work: (hosts: HostsFacade) => Promise<Result>,
): Promise<FeatureAnswer<Result, HostsRefusalCode>> {
  // Asked anew on each call and before `work`, so nothing is begun while the feature is not
  // running. The code is the same one that an error of the key `disabled` gets.
  if (!hosts?.status().running) return { ok: false, error: CODES.disabled, message: TURNED_OFF };
  try {
    // The result's fields lie beside `ok`: `{ result }` from `runPreflight` becomes `{ ok: true,
    // result }`. They are spread last, so a result with an `ok` field of its own would overwrite
    // the flag.
    return { ok: true, ...(await work(hosts)) };
  } catch (error) {
    const key = keyOf(error);
    // Unknown errors stay exceptions and are not dressed up as refusals. A known one, such as
    // `labelTaken`, becomes `{ ok: false, error: 'label_taken', message }`.
    if (!key) throw error;
    return { ok: false, error: CODES[key], message: (error as Error).message };
  }
}

/**
 * For work that has nothing to report: the empty object leaves a bare `{ ok: true }`. Awaiting
 * `work` inside the callback lets `ask` catch what synchronous and asynchronous facade methods
 * throw.
 */
function change(
  context: RpcContext,
  work: (hosts: HostsFacade) => Promise<void> | void,
): Promise<FeatureAnswer<object, HostsRefusalCode>> {
  return ask(context, async (hosts) => {
    await work(hosts);
    return {};
  });
}

/**
 * Serves `get`, whose answer has no room for a refusal. Three keys get a tRPC code and other
 * errors pass unchanged. `||` lets an empty message take the fallback text, which `??` would not.
 */
function rethrowAsRpcError(error: unknown): never {
  const { message } = error as Error;
  switch (keyOf(error)) {
    case 'notFound':
      throw new TRPCError({ code: 'NOT_FOUND', message: message || 'Environment not found.', cause: error });
    case 'disabled':
    case 'killed':
      throw new TRPCError({ code: 'PRECONDITION_FAILED', message: message || TURNED_OFF, cause: error });
    default:
      throw error;
  }
}

/**
 * Compares names and not classes, so an error counts as known if its name is in the shared table.
 * A thrown value that is not an `Error` has no key.
 */
function keyOf(error: unknown): HostsErrorKey | undefined {
  const keys = Object.keys(HOSTS_ERROR_NAMES) as HostsErrorKey[];
  return error instanceof Error ? keys.find((key) => HOSTS_ERROR_NAMES[key] === error.name) : undefined;
}
