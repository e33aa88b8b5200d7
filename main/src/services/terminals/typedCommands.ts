/** Keys that write nothing: arrows and the like, the marks around pasted text, Alt with a letter. */
// oxlint-disable-next-line no-control-regex -- they are what it is about
const CONTROL_SEQUENCE = /\u001b(?:\[[\d;?]*[ -/]*[@-~]|O.|\][^\u0007\u001b]*(?:\u0007|\u001b\\)|.)/g;

/** A line shares the screen with whatever else is printed meanwhile. */
const LONGEST_SCREEN = 10_000;

/**
 * Makes command lines of what is typed into a terminal.
 *
 * The terminal shows what a person types, except for passwords. So a line counts only when it stands on the screen
 * once Enter is pressed, and a password is never kept.
 */
export class TypedCommands {
  /** The line that is being typed. */
  current = '';
  /** Finished lines whose line break has not been printed yet. */
  private readonly finished: string[] = [];
  /** What was printed since the oldest of these lines was begun. */
  private screen = '';

  constructor(private readonly onCommand: (command: string) => void) {}

  type(keys: string): void {
    for (const key of keys.replace(CONTROL_SEQUENCE, '')) {
      if (key === '\r' || key === '\n') this.finishLine();
      else if (key === '\u007f' || key === '\b') this.current = this.current.slice(0, -1);
      else if (key === '\u0003' || key === '\u0015')
        this.current = ''; // Ctrl-C and Ctrl-U
      else if (key >= ' ') this.current += key;
    }
  }

  /** Has to hear everything that the terminal prints. */
  print(output: string): void {
    if (!this.current && this.finished.length === 0) return;
    this.screen = (this.screen + output).slice(-LONGEST_SCREEN);
    while (this.finished.length > 0) {
      const end = this.screen.indexOf('\n');
      if (end < 0) return;
      const line = this.finished.shift()!;
      if (visibleText(this.screen.slice(0, end)).includes(visibleText(line))) this.onCommand(line);
      this.screen = this.screen.slice(end + 1);
    }
    if (!this.current) this.screen = '';
  }

  private finishLine(): void {
    const line = this.current.trim();
    this.current = '';
    if (!line) return;
    if (this.finished.length === 0) this.screen = this.screen.replaceAll('\n', ''); // printed while typing
    this.finished.push(line);
  }
}

/** With corrections made, and without blanks: shells break long lines where they like. */
function visibleText(printed: string): string {
  let text = printed.replace(CONTROL_SEQUENCE, '');
  while (text.includes('\b')) text = text.replace(/[^\b]?[\b]/g, '');
  return text.replace(/\s/g, '');
}
