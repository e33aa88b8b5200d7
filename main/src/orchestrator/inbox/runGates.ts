import type PQueue from 'p-queue';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { RunStatus } from '../../../../shared/workflows/runStateMachine';
import { SerialQueues } from '../../utils/serialQueues';
import { readRunStatus } from '../runs/transitions';

/** A run that is canceled announces nothing here, so those who wait look at it themselves this often. */
export const APPROVAL_WAIT_POLL_MS = 500;

/** Something for which an agent waits: leave for a tool call, or the answer to a question. */
export interface Gate {
  kind: 'approval' | 'question';
  runId: string;
  /** Which agent of the run asks; one that gives no name is taken for the same every time. */
  source?: string;
}

export class RunNotRunningError extends Error {
  override readonly name = 'RunNotRunningError';

  constructor(runId: string, kind: Gate['kind']) {
    super(`Run ${runId} is not in 'running' state; ${kind} request rejected`);
  }
}

/** What becomes of a request now. `openGates` are the run's own. */
function judgeGateRequest(
  request: Gate,
  status: RunStatus | undefined,
  openGates: readonly Gate[],
): 'open' | 'wait' | 'refuse' {
  if (status === 'running') return 'open';
  const isParked = status === 'awaiting_review' || status === 'awaiting_input' || status === 'stuck';
  if (!isParked) return 'refuse';
  // An agent that asks again has given up on its earlier question, which then must not stand in its way.
  const isAskedAgain = (gate: Gate) =>
    request.kind === 'question' && gate.kind === 'question' && gate.source === request.source;
  if (!openGates.every(isAskedAgain)) return 'wait';
  if (request.kind === 'question') return status === 'awaiting_input' ? 'open' : 'refuse';
  return status === 'awaiting_review' ? 'wait' : 'refuse';
}

/**
 * The agents of a run share its status, so only one of their requests at a time stands before a person. The
 * others wait here until it is settled. Never on the run's own queue: they come from inside a turn that
 * holds it.
 */
export class RunGates {
  private readonly queues = new SerialQueues<string>();
  private readonly openGates = new Map<string, Set<Gate>>();
  private readonly waits = new Map<string, { turn: Promise<void>; end: () => void }>();

  constructor(private readonly db: DatabaseLike) {}

  /** For the look at a run's status together with what follows from it. */
  queueOf(runId: string): PQueue {
    return this.queues.of(runId);
  }

  /**
   * Calls `open` as soon as it is the request's turn, and resolves. `open` stores the request and says so with
   * `opened`. Ends without it once `isWanted` answers no.
   */
  async admit(request: Gate, isWanted: () => boolean, open: () => void): Promise<void> {
    const { runId, kind } = request;
    const tryOpening = () => {
      if (!isWanted()) return 'withdrawn';
      const verdict = judgeGateRequest(request, readRunStatus(this.db, runId), this.openGatesOf(runId));
      if (verdict === 'open') open();
      return verdict;
    };
    let verdict = await this.queueOf(runId).add(tryOpening);
    while (verdict === 'wait') {
      await this.waitForSlot(runId);
      verdict = await this.queueOf(runId).add(tryOpening);
    }
    if (verdict === 'refuse') throw new RunNotRunningError(runId, kind);
  }

  opened(gate: Gate): void {
    const gates = this.openGates.get(gate.runId) ?? new Set();
    this.openGates.set(gate.runId, gates.add(gate));
  }

  closed(gate: Gate): void {
    const gates = this.openGates.get(gate.runId);
    gates?.delete(gate);
    if (gates?.size === 0) this.openGates.delete(gate.runId);
    this.waits.get(gate.runId)?.end();
  }

  openGatesOf(runId: string): Gate[] {
    return [...(this.openGates.get(runId) ?? [])];
  }

  /** All who wait at one run share a timer. */
  private waitForSlot(runId: string): Promise<void> {
    let wait = this.waits.get(runId);
    if (!wait) {
      let resolveTurn = () => {};
      const turn = new Promise<void>((resolve) => {
        resolveTurn = resolve;
      });
      const end = () => {
        clearTimeout(timer);
        this.waits.delete(runId);
        resolveTurn();
      };
      const timer = setTimeout(end, APPROVAL_WAIT_POLL_MS);
      wait = { turn, end };
      this.waits.set(runId, wait);
    }
    return wait.turn;
  }
}

const gatesOfDatabase = new WeakMap<DatabaseLike, RunGates>();

/** The same for everybody who works on this database: tool calls and questions share the one place. */
export function runGatesOf(db: DatabaseLike): RunGates {
  let gates = gatesOfDatabase.get(db);
  if (!gates) {
    gates = new RunGates(db);
    gatesOfDatabase.set(db, gates);
  }
  return gates;
}
