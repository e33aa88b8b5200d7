/*
 * Keeps running figures for one agent by reading the lines added to its transcript since the last
 * poll. A poll parses each new line and folds it into a shared stats object: timestamps from any
 * entry, model and tokens from assistant entries, the task from user entries. Faults in reading or
 * parsing become warnings, so a caller may go on polling. Lines have to be applied in file order,
 * because token counts are worked out against the message before.
 */
import type { DynamicWorkflowAgentState } from '../../../../shared/types/dynamicWorkflows';
import { isRecord } from '../../../../shared/utils/isRecord';
import type { AppendedLines } from '../../utils/appendedLines';
import { errorMessage } from '../../utils/errorMessage';

export type AgentStats = Omit<DynamicWorkflowAgentState, 'agentId' | 'status'>;

const PROMPT_EXCERPT_LENGTH = 600;

const TOKEN_COUNTS = {
  inputTokens: 'input_tokens',
  outputTokens: 'output_tokens',
  cacheReadInputTokens: 'cache_read_input_tokens',
  cacheCreationInputTokens: 'cache_creation_input_tokens',
} as const;

export interface Progress {
  hasGrown: boolean;
  /** False while the last line is still being written. */
  hasChanged: boolean;
}

/** Sums up what one agent of a workflow has done, from the transcript that Claude Code keeps of it. */
export class AgentTranscript {
  /**
   * Changed in place, so whoever holds this object sees later polls. A field stays absent until a
   * line supplies it.
   */
  readonly stats: AgentStats = {};
  private lastMessage: { id: unknown; usage: Record<string, unknown> } | undefined;

  constructor(
    private readonly lines: AppendedLines,
    private readonly warn: (message: string) => void,
  ) {}

  /**
   * A null from the reader means no growth, while an empty list means growth without a finished
   * line, so hasGrown can be true with hasChanged false. A failed read reports neither.
   */
  async poll(): Promise<Progress> {
    try {
      const lines = await this.lines.read();
      for (const line of lines ?? []) this.applyTranscriptLine(line);
      return { hasGrown: lines !== null, hasChanged: Boolean(lines?.length) };
    } catch (error) {
      this.warn(`transcript poll failed for ${this.lines.path}: ${errorMessage(error)}`);
      return { hasGrown: false, hasChanged: false };
    }
  }

  private applyTranscriptLine(line: string): void {
    const entry = this.parse(line);
    if (!isRecord(entry)) return;
    const { type, timestamp } = entry;
    const message = isRecord(entry['message']) ? entry['message'] : {};
    if (typeof timestamp === 'string') {
      // The first timestamp stays and the latest one replaces its forerunner.
      this.stats.startedAt ??= timestamp;
      this.stats.lastActivityAt = timestamp;
    }
    if (type === 'assistant') this.applyAnswer(message);
    // Stays open until a user entry yields an excerpt; one that yields undefined leaves the place
    // to the next.
    if (type === 'user') this.stats.promptExcerpt ??= promptExcerptOf(message['content']);
  }

  private parse(line: string): unknown {
    try {
      return JSON.parse(line);
    } catch (error) {
      this.warn(`unparseable transcript line skipped in ${this.lines.path}: ${errorMessage(error)}`);
      // Null is no record, so the caller passes over this line and goes on with the next.
      return null;
    }
  }

  private applyAnswer({ id, model, usage }: Record<string, unknown>): void {
    if (typeof model === 'string') this.stats.model = model;
    if (!isRecord(usage)) return;
    // Each block of a message has a line of its own, and each of them states the usage of the whole message.
    const counted = id !== undefined && id === this.lastMessage?.id ? this.lastMessage.usage : {};
    for (const [stat, field] of Object.entries(TOKEN_COUNTS) as [keyof typeof TOKEN_COUNTS, string][]) {
      const tokens = usage[field];
      if (typeof tokens !== 'number') continue;
      // Adds just the growth within a message: output counts of 5 and then 40 under one id add 5
      // and 35, and an unchanged input count adds 0 the second time.
      const before = counted[field];
      this.stats[stat] = (this.stats[stat] ?? 0) + tokens - (typeof before === 'number' ? before : 0);
    }
    // Only the latest message is remembered, so the lines of one message must follow each other to
    // be counted once.
    this.lastMessage = { id, usage };
  }
}

function promptExcerptOf(content: unknown): string | undefined {
  const text = extractFirstUserText(content);
  // Cut after the frame is removed, so that the frame uses up none of the length.
  return text && taskIn(text)?.slice(0, PROMPT_EXCERPT_LENGTH);
}

/** Newer releases put the task into a frame, after a line that relays what the person had asked for. */
function taskIn(text: string): string | undefined {
  // The first group is the label in the brackets, the second all that follows the header line.
  // Text without such a header does not match and is returned as it is; a framed task loses two
  // spaces of indentation per line.
  const [, frame, framed] = /^\[Workflow harness \u2014 ([^\]]+)\][^\n]*\n([^]*)/.exec(text) ?? [];
  if (frame === 'user request') return undefined;
  return framed?.replace(/^ {2}/gm, '') ?? text;
}

function extractFirstUserText(content: unknown): string | undefined {
  if (typeof content === 'string') return content;
  const parts = Array.isArray(content) ? content.filter(isRecord) : [];
  const text = parts.find((part) => part['type'] === 'text' && typeof part['text'] === 'string')?.['text'];
  return text as string | undefined;
}
