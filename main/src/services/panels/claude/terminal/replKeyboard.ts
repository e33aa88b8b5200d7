import { setTimeout as wait } from 'node:timers/promises';

/** Longer than the terminal takes to tell a pasted text from an Enter that a person presses. */
export const SUBMIT_DELAY_MS = 150;
/** The terminal's own word for taking pasted text, which it says when it begins to read. */
const IS_READING = '\x1b[?2004h';
const LATEST_START_MS = 10_000;
/** Escape, Ctrl-U and the like. Only a line feed is a character here and no key. */
// oxlint-disable-next-line no-control-regex -- they are what it is about
const KEYS = /[\u0000-\u0009\u000b-\u001f\u007f-\u009f]/g;

export interface ReplKeyboardDeps {
  write: (keys: string) => void;
  /** False once the agent has gone, whoever sits at its place now. */
  isLive: () => boolean;
  onFailure: (error: unknown) => void;
}

/**
 * Types lines into the terminal of an agent as a person would. Text and Enter that arrive together, or before anybody
 * reads them, count as one pasted text, and stay in the composer for ever.
 */
export class ReplKeyboard {
  private startReading = () => {};
  private isIdle: Promise<unknown>;

  constructor(private readonly deps: ReplKeyboardDeps) {
    const isReading = new Promise<void>((resolve) => {
      this.startReading = resolve;
    });
    this.isIdle = Promise.race([isReading, wait(LATEST_START_MS, undefined, { ref: false })]);
  }

  noticeOutput(text: string): void {
    if (text.includes(IS_READING)) this.startReading();
  }

  /** Messages quote files and terminals. A carriage return from there would end one, and "!" after it run a command. */
  submit(message: string): void {
    const text = message.replace(/\r\n?/g, '\n').replaceAll('\t', '    ').replace(KEYS, '');
    this.isIdle = this.isIdle.then(() => this.type(text)).catch(this.deps.onFailure);
  }

  private async type(line: string): Promise<void> {
    for (const keys of [line, '\r']) {
      if (!this.deps.isLive()) return;
      this.deps.write(keys);
      await wait(SUBMIT_DELAY_MS);
    }
  }
}
