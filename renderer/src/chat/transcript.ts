import { MessageProjection, planOf, projectOutput, textUnderWay } from '../../../shared/streamParser';
import type { PlanStep, TranscriptEntry, TranscriptPage } from '../../../shared/types/conversation';
import type { SessionOutputRecord } from '../../../shared/types/session';
import type { ToolCall } from '../../../shared/types/unifiedMessage';
import { isRecord } from '../../../shared/utils/isRecord';
import { type ChatItem, foldTurn } from './foldTurn';
import { type Retry, retryOf } from './retry';

export interface TranscriptSource {
  /**
   * The newest page or, with `before`, the one that ends there. Calls `onArrival` between what was told before the page
   * was read and what was told after it.
   */
  read: (before?: number, onArrival?: () => void) => Promise<TranscriptPage>;
  /** Where these words were said, oldest first. */
  find: (words: string) => Promise<number[]>;
  /** Tells of everything that comes from now on. Answers the way to stop. */
  follow: (handlers: {
    onOutput: (output: SessionOutputRecord) => void;
    onPrompt: (text: string) => void;
  }) => () => void;
  /** The same for the words that are being written, where they come apart from the rest. */
  readAlong?: (onOutput: (output: SessionOutputRecord) => void) => (() => void) | undefined;
  /** What the person says comes with the output, and not apart from it. */
  hasPromptsInOutput?: boolean;
}

export interface TranscriptView {
  state: 'loading' | 'ready' | 'failed';
  failure?: unknown;
  items: readonly ChatItem[];
  /** The chat began before the first item. */
  hasOlder: boolean;
  lastOutputAt?: number;
  /** While the model refuses the agent. */
  retry?: Retry;
}

interface Turn {
  messages: TranscriptEntry[];
  /** Its rows, once nothing can change them any more. */
  settled?: readonly ChatItem[];
}

/** One chat as far as it was read, from its end backwards, and live from there on. */
export class Transcript {
  /** What the agent is writing at this moment. It comes again whole when it is finished. */
  writing = '';
  private turns: Turn[] = [];
  private projection = new MessageProjection('');
  private before: number | null = null;
  private earlierPlan: PlanStep[] | undefined;
  /** The position of the next piece of output. */
  private end = 0;
  private state: TranscriptView['state'] = 'loading';
  private failure: unknown;
  private lastOutputAt: number | undefined;
  private retry: Retry | undefined;
  private shown: TranscriptView | undefined;
  private reading: Promise<void> | undefined;
  private stopFollowing: (() => void) | undefined;
  private liveCount = 0;
  /** What was told after the newest page, until that page is in its place. */
  private news: (() => void)[] | undefined;

  /** `onChange` is told of every change, and of what is being written apart from the rest. */
  constructor(
    private readonly source: TranscriptSource,
    private readonly onChange: (what: 'items' | 'writing') => void,
  ) {}

  open(): void {
    this.stopFollowing ??= this.source.follow({
      onOutput: (output) => this.hear(() => this.add(output)),
      onPrompt: (text) => this.hear(() => this.state === 'ready' && this.addPrompt(text)),
    });
    void this.readAgain();
  }

  /** For as long as somebody sees the chat. Words that came meanwhile are told again. */
  readAlong(): (() => void) | undefined {
    return this.source.readAlong?.((output) => this.hear(() => this.add(output)));
  }

  close(): void {
    this.stopFollowing?.();
    this.stopFollowing = undefined;
  }

  /** Stays the same until something changes. */
  view = (): TranscriptView => {
    this.shown ??= {
      state: this.state,
      failure: this.failure,
      items: this.turns.flatMap((turn, index) => this.itemsOf(turn, index === this.turns.length - 1)),
      hasOlder: this.before !== null,
      lastOutputAt: this.lastOutputAt,
      retry: this.retry,
    };
    return this.shown;
  };

  find = (words: string): Promise<number[]> => this.source.find(words);

  plan(): PlanStep[] {
    return planOf(
      this.turns.flatMap(({ messages }) => messages),
      this.earlierPlan,
    );
  }

  /** The newest page anew. Messages that came before the answer are in it, so they are dropped until then. */
  async readAgain(): Promise<void> {
    try {
      const page = await this.source.read(undefined, () => {
        this.news = [];
      });
      this.projection = new MessageProjection('');
      this.projection.resume(page.entries, page.unfinished);
      this.turns = toTurns(page.entries);
      this.before = page.before;
      this.earlierPlan = page.earlierPlan;
      this.end = page.end;
      this.state = 'ready';
    } catch (error) {
      this.failure = error;
      this.state = 'failed';
    }
    const { news = [] } = this;
    this.news = undefined;
    for (const take of news) take();
    this.changed();
  }

  /** Puts the page before the first one in front. */
  readOlder(): Promise<void> {
    const { before } = this;
    if (before === null) return Promise.resolve();
    this.reading ??= this.source.read(before).then(
      (page) => {
        this.reading = undefined;
        if (this.before !== before) return; // the chat was read anew meanwhile
        this.projection.resume(page.entries, page.unfinished);
        this.turns = [...toTurns(page.entries), ...this.turns];
        this.before = page.before;
        this.earlierPlan = page.earlierPlan;
        this.changed();
      },
      () => {
        this.reading = undefined; // scrolling on tries again
      },
    );
    return this.reading;
  }

  /** Everything before this place of the chat is read as well. Answers the row that stands there. */
  async readDownTo(position: number): Promise<ChatItem | undefined> {
    while (this.before !== null && this.before > position) {
      const { before } = this;
      await this.readOlder();
      if (this.before === before) return undefined; // it cannot be read now
    }
    const message = this.turns
      .flatMap(({ messages }) => messages)
      .findLast((candidate) => candidate.position <= position);
    return this.view().items.find(({ id }) => message && id.startsWith(`${message.id}:`));
  }

  private hear(take: () => void): void {
    if (this.news) this.news.push(take);
    else take();
  }

  private add(output: SessionOutputRecord): void {
    const { data } = output;
    const retry = retryOf(data, Date.now());
    if (retry || this.retry) this.noteRetry(retry);
    if (retry) return;
    this.lastOutputAt = Date.now();
    this.writing = textUnderWay(data, this.writing);
    if (isRecord(data) && data.type === 'stream_event') return this.onChange('writing');
    if (this.state !== 'ready') return;
    const position = this.end++;
    const message = projectOutput(this.projection, output);
    // The user's turns come as prompts. Some agents say them again.
    if (message?.role === 'user') {
      if (this.source.hasPromptsInOutput) {
        this.turns.push({ messages: [{ ...message, id: this.nextId(), position }] });
      }
    } else if (message) {
      this.lastTurn().messages.push({ ...message, id: this.nextId(), position });
    }
    this.changed();
  }

  private noteRetry(retry: Retry | undefined): void {
    this.retry = retry;
    this.changed();
  }

  private addPrompt(content: string): void {
    const timestamp = new Date().toISOString();
    const prompt: TranscriptEntry = {
      id: this.nextId(),
      role: 'user',
      timestamp,
      segments: [{ type: 'text', content }],
      position: this.end,
    };
    this.turns.push({ messages: [prompt] });
    this.changed();
  }

  private nextId(): string {
    this.liveCount += 1;
    return `live-${this.liveCount}`;
  }

  private lastTurn(): Turn {
    const last = this.turns.at(-1) ?? { messages: [] };
    if (this.turns.length === 0) this.turns.push(last);
    return last;
  }

  private itemsOf(turn: Turn, isLast: boolean): readonly ChatItem[] {
    if (turn.settled) return turn.settled;
    const items = foldTurn(turn.messages);
    if (!isLast && !items.some(hasOpenCall)) turn.settled = items;
    return items;
  }

  private changed(): void {
    this.shown = undefined;
    this.onChange('items');
  }
}

/** A new one begins with each prompt. */
function toTurns(messages: readonly TranscriptEntry[]): Turn[] {
  const turns: Turn[] = [];
  for (const message of messages) {
    if (message.role === 'user' || turns.length === 0) turns.push({ messages: [] });
    turns.at(-1)?.messages.push(message);
  }
  return turns;
}

const hasOpenCall = (item: ChatItem): boolean => item.kind === 'work' && item.calls.some(isOpenCall);

export const isOpenCall = ({ status }: ToolCall): boolean => status === 'pending';
