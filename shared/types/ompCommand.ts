/** Commands to OMP's fleet, which only some may give. */
import type { WorkerScope } from './omp';

export const OMP_SUPERVISE_CAPABILITY = 'omp:supervise';

export interface OmpPrincipal {
  userId: string;
  capabilities: ReadonlySet<string>;
}

export function hasSupervise(principal: Pick<OmpPrincipal, 'capabilities'> | undefined): boolean {
  return principal?.capabilities.has(OMP_SUPERVISE_CAPABILITY) ?? false;
}

interface OmpRequest {
  /** Ties the command to its result and to the records of it. */
  operationId: string;
}

export interface OmpSpawnRequest extends OmpRequest {
  model: string;
  task: string;
  label?: string;
  target?: string;
  workspace?: string;
  cwd?: string;
  timeoutMs?: number;
  /** The fleet's own words, like the next: "shepherd". */
  executionMode?: string;
  intent?: string;
  scope?: WorkerScope;
}

interface OfWorker extends OmpRequest {
  workerId: string;
}

interface OfProposal extends OmpRequest {
  proposalId: string;
}

export interface OmpRequests {
  spawn: OmpSpawnRequest;
  kill: OfWorker & { timeoutMs?: number };
  send: OfWorker & { text: string; keys?: string };
  read: OfWorker;
  state: OfWorker;
  apply: OfProposal & { reason: string };
  discard: OfProposal & { reason: string };
  verifyRun: OfProposal;
}

export type OmpVerb = keyof OmpRequests;

export type OmpCommandResult =
  | { ok: true; operationId: string; detail: string }
  | {
      ok: false;
      operationId: string;
      /** "blocked" and "shadow" come from the fleet's own verification of a proposal. */
      error: 'forbidden' | 'unavailable' | 'blocked' | 'shadow';
      detail: string;
    };

export type OmpCommands = {
  [Verb in OmpVerb]: (request: OmpRequests[Verb]) => Promise<OmpCommandResult>;
};

export type OmpCommandAdapter = OmpCommands & { readonly authority: 'supervise' };

export interface OmpAuditRecord {
  verb: OmpVerb;
  principal: string;
  outcome: 'attempted' | 'completed';
  operationId: string;
  /** Names at most which fields a request had, never what they held. */
  detail: string;
}

export type OmpAuditSink = (record: OmpAuditRecord) => void;
