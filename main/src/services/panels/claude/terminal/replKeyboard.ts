import { setTimeout as wait } from 'node:timers/promises';

/** Longer than the terminal takes to tell a pasted text from an Enter that a person presses. */
export const SUBMIT_DELAY_MS = 150;
/** The terminal's own word for taking pasted text, which it says when it begins to read. */
const IS_READING = '\x1b[?2004h';
/** It names its window once one can talk to it, and not while it asks whether to trust the folder. */
const IS_NAMED = '\x1b]0;';
const LATEST_START_MS = 10_000;
const LATEST_ANSWER_MS = 5 * 60_000;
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
  private listen = () => {};
  private isReading = false;
  private isIdle: Promise<unknown>;

  constructor(private readonly deps: ReplKeyboardDeps) {
    const isListening = new Promise<void>((resolve) => {
      this.listen = resolve;
    });
    const latestStart = wait(LATEST_START_MS, undefined, { ref: false }).then(() =>
      this.isReading ? wait(LATEST_ANSWER_MS, undefined, { ref: false }) : undefined,
    );
    this.isIdle = Promise.race([isListening, latestStart]);
  }

  noticeOutput(text: string): void {
    this.isReading ||= text.includes(IS_READING);
    if (text.includes(IS_NAMED)) this.listen();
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
