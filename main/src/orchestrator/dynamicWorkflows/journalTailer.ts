import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import PQueue from 'p-queue';
import type {
  DynamicWorkflowAgentState,
  DynamicWorkflowTotals,
} from '../../../../shared/types/dynamicWorkflows';
import type { LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { withoutAbsent } from '../../../../shared/utils/withoutAbsent';
import { AppendedLines } from '../../utils/appendedLines';
import { inBackground } from '../../utils/background';
import { errorMessage } from '../../utils/errorMessage';
import { AgentTranscript, type Progress } from './agentTranscript';

export interface DynamicWorkflowCompletion {
  status: 'completed' | 'failed';
  summary?: string;
  totals?: DynamicWorkflowTotals;
}

export interface JournalTailerOptions {
  /** Tells which agents began and ended. Their transcripts lie beside it. */
  journalPath: string;
  /** Written when the workflow has ended. */
  recordPath: string;
  /** The background task that runs the workflow, if it is known. */
  taskId?: string;
  pollMs: number;
  /** A workflow whose files do not grow for so long is given up. */
  idleTimeoutMs: number;
  /** Every agent so far, after something about one has changed. */
  onAgents(agents: DynamicWorkflowAgentState[]): void;
  /** One of the two, once. */
  onComplete(completion: DynamicWorkflowCompletion): void;
  onStalled(): void;
  logger: LoggerLike;
}

interface TailedAgent {
  status: DynamicWorkflowAgentState['status'];
  transcript: AgentTranscript;
}

/** Follows a workflow by the files that Claude Code writes about it, which outlive the agent that started it. */
export class JournalTailer {
  /** Polls and drains never overlap, so that nothing is read twice. */
  private readonly queue = new PQueue({ concurrency: 1 });
  private readonly journal: AppendedLines;
  private readonly agents = new Map<string, TailedAgent>();
  private lastGrowthAt = 0;
  private timer: NodeJS.Timeout | undefined;
  private isHalted = false;

  constructor(private readonly options: JournalTailerOptions) {
    this.journal = new AppendedLines(options.journalPath);
  }

  start(): void {
    this.lastGrowthAt = Date.now();
    this.scheduleTick();
  }

  /** May come at any time, and again. */
  stop(): void {
    this.isHalted = true;
    clearTimeout(this.timer);
  }

  /** Reads what the agents have done up to now, even after the last poll. */
  async drainToEof(): Promise<void> {
    await this.queue.add(() => this.pollAgents());
  }

  private scheduleTick(): void {
    if (this.isHalted) return;
    const poll = () => this.queue.add(() => this.tick()).finally(() => this.scheduleTick());
    const { pollMs, logger } = this.options;
    this.timer = setTimeout(() => inBackground('[journalTailer] poll', logger, poll), pollMs);
  }

  private async tick(): Promise<void> {
    const { recordPath, taskId, idleTimeoutMs, logger, onComplete, onStalled } = this.options;
    if (await this.pollAgents()) this.lastGrowthAt = Date.now();
    const completion = await readCompletionRecord(recordPath, logger, taskId);
    if (this.isHalted) return;
    if (completion) {
      this.stop();
      onComplete(completion);
    } else if (Date.now() - this.lastGrowthAt >= idleTimeoutMs) {
      this.stop();
      onStalled();
    }
  }

  /** Whether anything was written. */
  private async pollAgents(): Promise<boolean> {
    const progress = [await this.pollJournal()]; // first, since it names the transcripts
    progress.push(
      ...(await Promise.all([...this.agents.values()].map(({ transcript }) => transcript.poll()))),
    );
    if (progress.some(({ hasChanged }) => hasChanged)) this.options.onAgents(this.snapshotAgents());
    return progress.some(({ hasGrown }) => hasGrown);
  }

  private async pollJournal(): Promise<Progress> {
    try {
      const lines = await this.journal.read();
      const changes = (lines ?? []).map((line) => this.applyJournalLine(line));
      return { hasGrown: lines !== null, hasChanged: changes.includes(true) };
    } catch (error) {
      this.warn(`journal poll failed for ${this.journal.path}: ${errorMessage(error)}`);
      return { hasGrown: false, hasChanged: false };
    }
  }

  /** Whether an agent has begun or ended. */
  private applyJournalLine(line: string): boolean {
    const entry = this.parse(line);
    const agentId = isRecord(entry) ? entry['agentId'] : undefined;
    if (!isRecord(entry) || typeof agentId !== 'string') return false;
    const agent = this.agents.get(agentId);
    if (entry['type'] === 'started' && !agent) {
      this.agents.set(agentId, { status: 'running', transcript: this.openTranscript(agentId) });
      return true;
    }
    if (entry['type'] === 'result' && agent?.status !== 'done') {
      this.agents.set(agentId, {
        status: 'done',
        transcript: agent?.transcript ?? this.openTranscript(agentId),
      });
      return true;
    }
    return false;
  }

  private parse(line: string): unknown {
    try {
      return JSON.parse(line);
    } catch (error) {
      this.warn(`unparseable journal line skipped: ${errorMessage(error)}`);
      return null;
    }
  }

  private openTranscript(agentId: string): AgentTranscript {
    const path = join(dirname(this.journal.path), `agent-${agentId}.jsonl`);
    return new AgentTranscript(new AppendedLines(path), (message) => this.warn(message));
  }

  private snapshotAgents(): DynamicWorkflowAgentState[] {
    return [...this.agents].map(([agentId, { status, transcript }]) =>
      withoutAbsent({ agentId, status, ...transcript.stats }),
    );
  }

  private warn(message: string): void {
    this.options.logger.warn(`[journalTailer] ${message}`);
  }
}

/**
 * Null while there is none, or only a part of it. A workflow that is resumed keeps its files, so until its end the
 * record is that of an earlier task.
 */
export async function readCompletionRecord(
  recordPath: string,
  logger: LoggerLike,
  taskId?: string,
): Promise<DynamicWorkflowCompletion | null> {
  try {
    const record: unknown = JSON.parse(await readFile(recordPath, 'utf8'));
    if (!isRecord(record)) return null;
    const isEarlier = taskId !== undefined && record['taskId'] !== undefined && record['taskId'] !== taskId;
    return isEarlier ? null : toCompletion(record);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    const reason = errorMessage(error);
    logger.warn(`[journalTailer] failed to read completion record ${recordPath}: ${reason}`);
    return null;
  }
}

function toCompletion({ status, summary, ...record }: Record<string, unknown>): DynamicWorkflowCompletion {
  const numberIn = (field: string) => (typeof record[field] === 'number' ? record[field] : undefined);
  return withoutAbsent({
    status: status === 'failed' || status === 'killed' ? 'failed' : 'completed',
    summary: typeof summary === 'string' ? summary : undefined,
    totals: withoutAbsent({
      agentCount: numberIn('agentCount'),
      totalTokens: numberIn('totalTokens'),
      totalToolCalls: numberIn('totalToolCalls'),
      durationMs: numberIn('durationMs'),
    }),
  });
}
