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

type Verdict = 'open' | 'wait' | 'refuse' | 'withdrawn';

interface Waiter {
  tryOpening: () => Verdict;
  resolve: (verdict: Verdict) => void;
  reject: (error: unknown) => void;
}

/** Those who wait at one run, in the order in which they came. */
interface WaitingLine {
  waiters: Waiter[];
  nextLook: NodeJS.Timeout;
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
  private readonly lines = new Map<string, WaitingLine>();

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
    const tryOpening = (): Verdict => {
      if (!isWanted()) return 'withdrawn';
      const verdict = judgeGateRequest(request, readRunStatus(this.db, runId), this.openGatesOf(runId));
      if (verdict === 'open') open();
      return verdict;
    };
    let verdict: Verdict | undefined = await this.queueOf(runId).add(tryOpening);
    if (verdict === 'wait') {
      verdict = await new Promise<Verdict>((resolve, reject) => {
        this.standInLine(runId, { tryOpening, resolve, reject });
      });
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
    this.callNext(gate.runId);
  }

  openGatesOf(runId: string): Gate[] {
    return [...(this.openGates.get(runId) ?? [])];
  }

  private standInLine(runId: string, waiter: Waiter): void {
    const line = this.lines.get(runId);
    if (line) return void line.waiters.push(waiter);
    const nextLook = setTimeout(() => this.callNext(runId), APPROVAL_WAIT_POLL_MS);
    this.lines.set(runId, { waiters: [waiter], nextLook });
  }

  /** All who wait at one run are asked in one go, since of hundreds only the first has its turn. */
  private callNext(runId: string): void {
    const line = this.lines.get(runId);
    if (!line) return;
    clearTimeout(line.nextLook);
    this.lines.delete(runId);
    void this.queueOf(runId).add(() => {
      for (const waiter of line.waiters) {
        try {
          const verdict = waiter.tryOpening();
          if (verdict === 'wait') this.standInLine(runId, waiter);
          else waiter.resolve(verdict);
        } catch (error) {
          waiter.reject(error);
        }
      }
    });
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
