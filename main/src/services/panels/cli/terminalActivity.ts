/** An agent at work redraws its screen several times a second. One that rests prints nothing. */
const REST_MS = 2_000;
/** What a key changes on the screen is there by then. */
const ECHO_MS = 1_000;

/**
 * Tells by a terminal alone when its agent is at work. Enter begins a turn, or any other key after which the agent goes
 * on drawing, as when it is allowed a command by a letter; silence ends it.
 */
export class TerminalActivity {
  isAtWork = false;
  private lastKeyAtMs = 0;
  /** Runs out when the agent rests. Without it nobody has typed anything since. */
  private silence: NodeJS.Timeout | undefined;

  constructor(private readonly tell: (name: 'turn-start' | 'turn-end') => void) {}

  /** Also for an agent that is given its first message with its start, which takes a while. */
  begin(): void {
    if (this.isAtWork) return;
    this.isAtWork = true;
    this.tell('turn-start');
  }

  noticeInput(keys: string): void {
    // Terminals answer questions of their programs by themselves, and tell where the mouse is.
    if (keys.startsWith('\x1b') && !keys.includes('\r')) return;
    this.lastKeyAtMs = Date.now();
    if (keys.includes('\r')) this.begin();
    this.awaitSilence();
  }

  noticeOutput(): void {
    if (!this.isAtWork && !this.silence) return;
    if (Date.now() - this.lastKeyAtMs > ECHO_MS) this.begin();
    this.awaitSilence();
  }

  /** The agent has gone, which is told as its exit. */
  stop(): void {
    clearTimeout(this.silence);
    this.silence = undefined;
    this.isAtWork = false;
  }

  private awaitSilence(): void {
    clearTimeout(this.silence);
    this.silence = setTimeout(() => {
      const wasAtWork = this.isAtWork;
      this.stop();
      if (wasAtWork) this.tell('turn-end');
    }, REST_MS).unref();
  }
}
