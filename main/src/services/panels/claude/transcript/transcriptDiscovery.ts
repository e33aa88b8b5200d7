import { type FSWatcher, watch } from 'node:fs';
import type { LoggerLike } from '../../../../../../shared/types/seams';
import { errorMessage } from '../../../../utils/errorMessage';
import { isTranscriptOf, listTranscripts } from './transcriptFiles';

export const DEFAULT_LATE_DISCOVERY_WINDOW_MS = 120_000;

export interface TranscriptDiscoveryOptions {
  /** The folder in which the agent is at work, without symbolic links. */
  worktreePath: string;
  /** Where the agent keeps the conversations of that folder. Other agents' conversations lie there too. */
  keyDirectory: string;
  discoveryTimeoutMs: number;
  lateDiscoveryWindowMs?: number;
  /** The agent opens without a turn, and writes nothing before its first. */
  deferDeadlineUntilArmed?: boolean;
  /** The conversation has this id, so no other file can be it. */
  expectedSessionUuid?: string;
  logger: LoggerLike;
  onFound: (fileName: string, isLate: boolean) => void;
  /** The search goes on, but nobody should wait for it any longer. */
  onTimeout: (reason: string) => void;
  onGiveUp: () => void;
}

/**
 * waiting: no turn has begun, so nothing has to be there
 * searching: there must be something soon
 * late: the agent has taken longer than it should
 */
type Phase = 'waiting' | 'searching' | 'late' | 'over';

const POLL_MS: Record<Exclude<Phase, 'over'>, number> = { waiting: 500, searching: 50, late: 500 };

/** Looks for the file in which an agent keeps its conversation. */
export class TranscriptDiscovery {
  private phase: Phase = 'waiting';
  /** What lay there before the turn began. */
  private known: ReadonlySet<string> = new Set();
  private watcher: FSWatcher | undefined;
  private poll: NodeJS.Timeout | undefined;
  private deadline: NodeJS.Timeout | undefined;
  private readonly lateWindowMs: number;

  constructor(private readonly options: TranscriptDiscoveryOptions) {
    this.lateWindowMs = options.lateDiscoveryWindowMs ?? DEFAULT_LATE_DISCOVERY_WINDOW_MS;
  }

  start(): void {
    const { keyDirectory, deferDeadlineUntilArmed } = this.options;
    this.known = new Set(listTranscripts(keyDirectory));
    this.watchDirectory();
    if (deferDeadlineUntilArmed) {
      this.log(
        'debug',
        `discovery deadline DEFERRED in ${keyDirectory} — the spawn starts no turn, so there is nothing to time until one does`,
      );
    }
    this.enter(deferDeadlineUntilArmed ? 'waiting' : 'searching');
    this.look();
  }

  /** A turn has begun. Only the first call of a turn counts. */
  arm(): void {
    if (this.phase !== 'waiting') return;
    const { keyDirectory, expectedSessionUuid, discoveryTimeoutMs } = this.options;
    // What appeared while the agent stood idle is another's.
    if (!expectedSessionUuid) this.known = new Set(listTranscripts(keyDirectory));
    this.enter('searching');
    const expected = expectedSessionUuid ? `${expectedSessionUuid}.jsonl` : 'a new *.jsonl';
    this.log(
      'debug',
      `discovery deadline ARMED in ${keyDirectory} — expecting ${expected} within ${discoveryTimeoutMs}ms`,
    );
    this.look();
  }

  stop(): void {
    this.enter('over');
  }

  private enter(phase: Phase): void {
    this.phase = phase;
    clearInterval(this.poll);
    clearTimeout(this.deadline);
    if (phase === 'late' || phase === 'over') this.watcher?.close();
    if (phase === 'over') return;
    this.poll = setInterval(() => this.look(), POLL_MS[phase]);
    if (phase === 'searching') {
      this.deadline = setTimeout(() => this.takeLonger(), this.options.discoveryTimeoutMs);
    } else if (phase === 'late') {
      this.deadline = setTimeout(() => this.endSearch(), this.lateWindowMs);
    }
  }

  private look(): void {
    const isLate = this.phase === 'late';
    const fileName = this.phase === 'over' ? undefined : this.findOwnFile();
    if (!fileName) return;
    this.stop();
    this.options.onFound(fileName, isLate);
  }

  private findOwnFile(): string | undefined {
    const { keyDirectory, worktreePath, expectedSessionUuid, logger } = this.options;
    const files = listTranscripts(keyDirectory);
    if (expectedSessionUuid) return files.find((file) => file === `${expectedSessionUuid}.jsonl`);
    if (this.phase === 'waiting') return undefined;
    const candidates = files.filter((file) => !this.known.has(file));
    if (candidates.length < 2) return candidates[0];
    return candidates.find((file) => isTranscriptOf(keyDirectory, file, worktreePath, logger));
  }

  private takeLonger(): void {
    const { discoveryTimeoutMs, keyDirectory, onTimeout } = this.options;
    const reason = `discovery timeout after ${discoveryTimeoutMs}ms`;
    this.log(
      'warn',
      `${reason} in ${keyDirectory} — keeping a background poll alive for ${this.lateWindowMs}ms in case claude is still bootstrapping`,
    );
    this.enter('late');
    onTimeout(reason);
  }

  private endSearch(): void {
    const { discoveryTimeoutMs, keyDirectory, deferDeadlineUntilArmed, onGiveUp } = this.options;
    const searched = `${discoveryTimeoutMs + this.lateWindowMs}ms`;
    if (deferDeadlineUntilArmed) {
      this.log(
        'warn',
        `armed discovery window (${searched}) found no transcript in ${keyDirectory} — the submitted line started no turn (slash command / paste?); returning to unarmed and waiting for the next one`,
      );
      this.enter('waiting');
      return;
    }
    this.log(
      'error',
      `no transcript in ${keyDirectory} after ${searched}; what the agent says is not stored`,
    );
    this.stop();
    onGiveUp();
  }

  /** Finds the file a little earlier than the poll does, which goes on in any case. */
  private watchDirectory(): void {
    const { keyDirectory } = this.options;
    try {
      this.watcher = watch(keyDirectory, () => this.look());
      this.watcher.on('error', (error) => this.missWatcher(error));
    } catch (error) {
      this.missWatcher(error);
    }
  }

  private missWatcher(error: unknown): void {
    const { keyDirectory } = this.options;
    this.watcher?.close();
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') {
      this.log('debug', `key dir does not exist yet, polling: ${keyDirectory}`);
    } else {
      this.log(
        'warn',
        `directory watch unavailable, discovery falls back to polling: ${errorMessage(error)}`,
      );
    }
  }

  private log(level: keyof LoggerLike, message: string): void {
    this.options.logger[level](`[Halvoran Transcript] ${message}`);
  }
}
