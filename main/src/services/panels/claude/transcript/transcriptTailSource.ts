import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { LoggerLike } from '../../../../../../shared/types/seams';
import { AppendedLines } from '../../../../utils/appendedLines';
import { conversationFolderOf, realPathOf } from '../../../../utils/conversationFolder';
import { errorMessage } from '../../../../utils/errorMessage';
import { normalizeTranscriptLine } from './normalizeTranscriptLine';
import { TranscriptDiscovery } from './transcriptDiscovery';
import { sessionUuidOf } from './transcriptFiles';
import type { TranscriptSource } from './transcriptSource';

const POLL_INTERVAL_MS = 50;

export interface TranscriptTailOptions {
  /** The folder in which the agent is at work. */
  worktreePath: string;
  /** How long a turn may last until its conversation is found. */
  discoveryTimeoutMs: number;
  lateDiscoveryWindowMs?: number;
  /** The agent opens without a turn. */
  deferDeadlineUntilArmed?: boolean;
  /** The id under which the agent was told to begin the conversation. */
  expectedSessionUuid?: string;
  logger: LoggerLike;
  /** The conversation was found when nobody waited for it any more, or not yet. */
  onLateBind?: (sessionUuid: string) => void;
  /** There will be no conversation to follow. */
  onGiveUp?: () => void;
}

/**
 * Reads along in the file in which an agent keeps its conversation. Its terminal shows the same for people only.
 * One source serves one conversation.
 */
export class TranscriptTailSource implements TranscriptSource {
  private readonly keyDirectory: string;
  private readonly discovery: TranscriptDiscovery;
  private listeners: Parameters<TranscriptSource['start']> | undefined;
  private readonly firstLine = new FirstLine();
  private tail: { sessionUuid: string; timer: NodeJS.Timeout } | undefined;
  private isReading = false;
  private hasReadFailed = false;
  private isStopped = false;

  constructor(private readonly options: TranscriptTailOptions) {
    this.keyDirectory = conversationFolderOf(options.worktreePath);
    this.discovery = new TranscriptDiscovery({
      ...options,
      worktreePath: realPathOf(options.worktreePath),
      keyDirectory: this.keyDirectory,
      onFound: (fileName, isLate) => this.bindFile(fileName, isLate),
      onTimeout: (reason) => this.firstLine.fail(reason),
      onGiveUp: () => options.onGiveUp?.(),
    });
  }

  async start(...listeners: Parameters<TranscriptSource['start']>): Promise<void> {
    this.listeners = listeners;
    this.discovery.start();
  }

  bindKnownFileFromEnd(sessionUuid: string): boolean {
    if (this.tail || this.isStopped) return false;
    const path = join(this.keyDirectory, `${sessionUuid}.jsonl`);
    const size = statSync(path, { throwIfNoEntry: false })?.size;
    if (size === undefined) {
      this.log('debug', `bindKnownFileFromEnd: ${path} not found, staying in discovery`);
      return false;
    }
    this.discovery.stop();
    this.log('debug', `bound KNOWN session ${sessionUuid} from EOF (offset=${size}, ${path})`);
    this.follow(sessionUuid, new AppendedLines(path, size));
    return true;
  }

  /** The time that it may take is that of the discovery, whatever the caller says. */
  async waitForFirstLine(_timeoutMs?: number): Promise<void> {
    if (!this.listeners) throw new Error(about('waitForFirstLine called before start()'));
    this.discovery.arm();
    await this.firstLine.promise;
  }

  armDiscoveryDeadline(): void {
    this.discovery.arm();
  }

  getSessionUuid(): string | undefined {
    return this.tail?.sessionUuid;
  }

  stop(): void {
    this.isStopped = true;
    this.discovery.stop();
    this.firstLine.fail('stopped before transcript discovery completed');
    clearInterval(this.tail?.timer);
  }

  private bindFile(fileName: string, isLate: boolean): void {
    const path = join(this.keyDirectory, fileName);
    const sessionUuid = sessionUuidOf(fileName);
    this.log('debug', `bound session ${sessionUuid} (${path})`);
    this.follow(sessionUuid, new AppendedLines(path));
    const { deferDeadlineUntilArmed, onLateBind } = this.options;
    if (!isLate && !deferDeadlineUntilArmed) return;
    this.log(
      'warn',
      isLate
        ? `late-bound session ${sessionUuid} after discovery timeout — structured pipeline recovered`
        : `bound session ${sessionUuid} on the session's first turn (deferred discovery) — structured pipeline attached`,
    );
    onLateBind?.(sessionUuid);
  }

  private follow(sessionUuid: string, lines: AppendedLines): void {
    const timer = setInterval(() => void this.readAppended(lines), POLL_INTERVAL_MS);
    this.tail = { sessionUuid, timer };
    this.firstLine.arrive();
  }

  private async readAppended(lines: AppendedLines): Promise<void> {
    if (this.isReading) return;
    this.isReading = true;
    try {
      for (const line of (await lines.read()) ?? []) {
        if (this.isStopped) return;
        this.dispatchLine(line);
      }
    } catch (error) {
      // The next tick tries again; one line in the log is enough.
      if (!this.hasReadFailed) this.log('warn', `cannot read ${lines.path}: ${errorMessage(error)}`);
      this.hasReadFailed = true;
    } finally {
      this.isReading = false;
    }
  }

  private dispatchLine(line: string): void {
    const [onLine, onTurnEnd] = this.listeners ?? [];
    let parsed: unknown;
    try {
      parsed = JSON.parse(line);
    } catch (error) {
      this.log('warn', `skipping malformed transcript line: ${errorMessage(error)}`);
      return;
    }
    const result = normalizeTranscriptLine(parsed);
    if (result.kind === 'panel') onLine?.(result.event);
    if (result.kind === 'turn-end') onTurnEnd?.(result.marker);
  }

  private log(level: keyof LoggerLike, message: string): void {
    this.options.logger[level](about(message));
  }
}

/** Arrives or fails once; whatever comes later changes nothing. */
class FirstLine {
  arrive!: () => void;
  private reject!: (reason: Error) => void;
  readonly promise = new Promise<void>((resolve, reject) => {
    this.arrive = resolve;
    this.reject = reject;
  });

  constructor() {
    this.promise.catch(() => {}); // nobody has to wait for it
  }

  fail(reason: string): void {
    this.reject(new Error(about(reason)));
  }
}

function about(message: string): string {
  return `[Halvoran Transcript] ${message}`;
}
