import { setTimeout as wait } from 'node:timers/promises';
import { WindowTitles } from './windowTitles';

/** Longer than the terminal takes to tell a pasted text from an Enter that a person presses. */
export const SUBMIT_DELAY_MS = 150;
/** The terminal's own word for taking pasted text, which it says when it begins to read. */
const IS_READING = '\x1b[?2004h';
/** Escape, Ctrl-U and the like. Only a line feed is a character here and no key. */
// oxlint-disable-next-line no-control-regex -- they are what it is about
const KEYS = /[\u0000-\u0009\u000b-\u001f\u007f-\u009f]/g;

export interface ReplKeyboardDeps {
  write: (keys: string) => void;
  /** Whether the agent names its window so because it has asked something, and takes whatever is typed for an answer. */
  isQuestion?: (windowTitle: string) => boolean;
  /**
   * For an agent that may be set to name no window: types all the same so long after the start, or after the terminal
   * has begun to read.
   */
  latestMs?: { start: number; answer: number };
  /** False once the agent has gone, whoever sits at its place now. */
  isLive: () => boolean;
  onFailure: (error: unknown) => void;
}

/**
 * Types lines into the terminal of an agent as a person would. Text and Enter that arrive together, or before anybody
 * reads them, count as one pasted text, and stay in the composer for ever.
 */
export class ReplKeyboard {
  /** Whether the agent waits for an answer on its own screen. */
  isAsked = false;
  /** Whether it has been ready for messages at all. */
  hasListened = false;
  private readonly titles = new WindowTitles();
  /** Resolved while the agent takes messages: it names its window then, but not while it asks whom to trust. */
  private isListening: Promise<unknown>;
  private listen = () => {};
  private isReading = false;
  private isIdle: Promise<unknown> = Promise.resolve();

  constructor(private readonly deps: ReplKeyboardDeps) {
    const { latestMs } = deps;
    this.isListening = this.untilTold();
    if (latestMs) this.isListening = Promise.race([this.isListening, this.atTheLatest(latestMs)]);
  }

  private untilTold(): Promise<void> {
    return new Promise((resolve) => {
      this.listen = resolve;
    });
  }

  private async atTheLatest({ start, answer }: { start: number; answer: number }): Promise<void> {
    await wait(start, undefined, { ref: false });
    if (this.isReading) await wait(answer, undefined, { ref: false });
  }

  noticeOutput(text: string): void {
    this.isReading ||= text.includes(IS_READING);
    const title = this.titles.read(text);
    if (title === undefined) return;
    this.hasListened = true;
    const isAsked = this.deps.isQuestion?.(title) ?? false;
    if (!isAsked) this.listen();
    else if (!this.isAsked) this.isListening = this.untilTold();
    this.isAsked = isAsked;
  }

  /** Messages quote files and terminals. A carriage return from there would end one, and "!" after it run a command. */
  submit(message: string): void {
    const text = message.replace(/\r\n?/g, '\n').replaceAll('\t', '    ').replace(KEYS, '');
    this.isIdle = this.isIdle.then(() => this.type(text)).catch(this.deps.onFailure);
  }

  private async type(line: string): Promise<void> {
    for (const keys of [line, '\r']) {
      await this.isListening;
      if (!this.deps.isLive()) return;
      this.deps.write(keys);
      await wait(SUBMIT_DELAY_MS);
    }
  }
}
