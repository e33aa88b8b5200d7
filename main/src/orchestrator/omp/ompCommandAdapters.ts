/*
 * Brings the fleet's verbs down to one method, `give`, and offers three ways to carry it out:
 * refuse everything as unavailable, call a tool on the bridge, or check the principal and pass the
 * command to another adapter. A supervised command runs from the verb's property through `give` to
 * the same verb of the inner adapter. On the bridge, the request is translated into tool
 * arguments, and the answer or error is turned back into an `OmpCommandResult`. Every result built
 * here carries the `operationId` of its request.
 */
import type { WorkerScope } from '../../../../shared/types/omp';
import {
  hasSupervise,
  type OmpAuditSink,
  type OmpCommandAdapter,
  type OmpCommandResult,
  type OmpCommands,
  type OmpPrincipal,
  type OmpRequests,
  type OmpSpawnRequest,
  type OmpVerb,
} from '../../../../shared/types/ompCommand';
import { isRecord } from '../../../../shared/utils/isRecord';
import { errorMessage } from '../../utils/errorMessage';
import type { OmpBridgeAnswer, OmpBridgeClientLike } from './ompBridge';

/** All verbs on one way of giving a command. */
abstract class CommandsByOneWay implements OmpCommandAdapter {
  readonly authority = 'supervise';

  protected abstract give<Verb extends OmpVerb>(
    verb: Verb,
    request: OmpRequests[Verb],
  ): Promise<OmpCommandResult>;

  /**
   * Arrow properties keep their `this` when a verb is passed on alone. They look up `give` only
   * when called, by which time the subclass constructor has set the fields that it needs.
   */
  spawn = (request: OmpRequests['spawn']) => this.give('spawn', request);
  kill = (request: OmpRequests['kill']) => this.give('kill', request);
  send = (request: OmpRequests['send']) => this.give('send', request);
  read = (request: OmpRequests['read']) => this.give('read', request);
  state = (request: OmpRequests['state']) => this.give('state', request);
  apply = (request: OmpRequests['apply']) => this.give('apply', request);
  discard = (request: OmpRequests['discard']) => this.give('discard', request);
  verifyRun = (request: OmpRequests['verifyRun']) => this.give('verifyRun', request);
}

/** Stands in where no fleet can be reached. */
export class OmpCommandStub extends CommandsByOneWay {
  protected async give(verb: OmpVerb, { operationId }: OmpRequests[OmpVerb]): Promise<OmpCommandResult> {
    const detail = `omp:${verb} not implemented (Phase 3 ADR: transport NO-GO)`;
    return { ok: false, operationId, error: 'unavailable', detail };
  }
}

/** Gives each command as a call of one of the fleet's tools. */
export class OmpBridgeCommandAdapter extends CommandsByOneWay {
  constructor(private readonly client: OmpBridgeClientLike) {
    super();
  }

  protected async give<Verb extends OmpVerb>(
    verb: Verb,
    request: OmpRequests[Verb],
  ): Promise<OmpCommandResult> {
    const { operationId } = request;
    const failed = (error: 'unavailable' | 'blocked' | 'shadow', detail: string) =>
      ({ ok: false, operationId, error, detail }) as const;
    try {
      // Translated inside the `try`, so that whatever goes wrong here is answered as
      // `unavailable`, like a bridge that cannot be reached, and does not reject.
      const call = { name: TOOLS[verb], arguments: toToolArguments(verb, request) };
      const answer = await this.client.callTool(call);
      if (answer.ok) return { ok: true, operationId, detail: answer.text };
      // Only these two verbs look for a refusal by policy. A failed answer to another verb is
      // `unavailable`, whatever its structured content says.
      const refusal = verb === 'apply' || verb === 'discard' ? refusalOf(answer) : undefined;
      // The fleet's own text goes first. With an empty text, a denied `apply` reads "apply denied
      // by verification policy".
      return refusal
        ? failed(refusal.error, answer.text || `${verb} ${refusal.words}`)
        : failed('unavailable', answer.text);
    } catch (error) {
      return failed('unavailable', errorMessage(error));
    }
  }
}

/**
 * Typed as a full record, so a new verb does not compile until it has a tool here.
 */
const TOOLS: Record<OmpVerb, string> = {
  spawn: 'fleet_spawn',
  kill: 'fleet_kill',
  send: 'fleet_send',
  read: 'fleet_read',
  state: 'fleet_state',
  apply: 'fleet_proposal_apply',
  discard: 'fleet_proposal_discard',
  verifyRun: 'fleet_verification_run',
};

/**
 * Names not listed go through as they are: `workerId` becomes `worker_id`, while `text` stays
 * `text`.
 */
const ARGUMENT_NAMES: Record<string, string> = {
  workerId: 'worker_id',
  proposalId: 'proposal_id',
  executionMode: 'execution_mode',
};

/**
 * Leaves out `operationId`, which is for matching results on this side and is not an argument of
 * the tool.
 */
function toToolArguments<Verb extends OmpVerb>(
  verb: Verb,
  { operationId: _ours, ...request }: OmpRequests[Verb],
): Record<string, unknown> {
  // The cast lets both fields be taken out of a request of any verb. Where a request has none,
  // they are undefined and add nothing below.
  const { timeoutMs, scope, ...rest } = request as Partial<OmpSpawnRequest>;
  const named = Object.entries(rest).map(([name, value]) => [ARGUMENT_NAMES[name] ?? name, value]);
  // Milliseconds are rounded up to whole seconds: 1500 becomes 2, and 200 becomes 1 where rounding
  // down would give 0. Of the scope, the `repo` part alone is passed on, and with `spawn` alone.
  return {
    ...Object.fromEntries(named.filter(([, value]) => value !== undefined)),
    ...(timeoutMs !== undefined && { timeout: Math.ceil(timeoutMs / 1000) }),
    ...(verb === 'spawn' && scope?.repo && { scope: { repo: repoOf(scope.repo) } }),
  };
}

/** Nothing beyond what the fleet is asked for. */
function repoOf({ path, access, include, exclude }: NonNullable<WorkerScope['repo']>) {
  return { path, access, ...(include && { include }), ...(exclude && { exclude }) };
}

const REFUSALS = {
  denied: { error: 'blocked', words: 'denied by verification policy' },
  shadow_warning: { error: 'shadow', words: 'allowed only in shadow mode' },
} as const;

/**
 * The schema of the answer leaves `structuredContent` unknown, so each level is checked before it
 * is read. Any other status, or none, gives undefined, which `give` reports as `unavailable`.
 */
function refusalOf({ structuredContent }: OmpBridgeAnswer) {
  const verification = isRecord(structuredContent) ? structuredContent.verification : undefined;
  const status = isRecord(verification) ? verification.status : undefined;
  return status === 'denied' || status === 'shadow_warning' ? REFUSALS[status] : undefined;
}

/** Polled all the time, so nobody keeps a record of them. */
const POLLS: readonly OmpVerb[] = ['read', 'state'];

/** Lets through only who may command at this moment, and records who tried. */
export class OmpSupervisedAdapter extends CommandsByOneWay {
  constructor(
    private readonly inner: OmpCommandAdapter,
    private readonly currentPrincipal: () => OmpPrincipal,
    private readonly audit: OmpAuditSink,
  ) {
    super();
  }

  protected async give<Verb extends OmpVerb>(
    verb: Verb,
    request: OmpRequests[Verb],
  ): Promise<OmpCommandResult> {
    // Asked anew for each command, so a change in what the person may do counts from the next
    // command on.
    const principal = this.currentPrincipal();
    const { operationId } = request;
    const record = (outcome: 'attempted' | 'completed', detail: string) => {
      const entry = { verb, principal: principal.userId, outcome, operationId, detail };
      if (!POLLS.includes(verb)) this.audit(entry);
    };
    // Written before the check, so a forbidden command leaves two entries: `attempted`, then
    // `completed` with "forbidden".
    record('attempted', '');
    // Polls must pass this check too. They are spared only the record.
    if (!hasSupervise(principal)) {
      record('completed', 'forbidden');
      return { ok: false, operationId, error: 'forbidden', detail: 'Only Vesk mode may command the fleet.' };
    }
    const inner: OmpCommands = this.inner;
    const result = await inner[verb](request);
    // `completed` means that an answer came, not that it was a good one. The detail tells which:
    // "done" or the error.
    record('completed', result.ok ? 'done' : result.error);
    return result;
  }
}
