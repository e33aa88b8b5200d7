// oxlint-disable-next-line no-control-regex -- terminals speak in them
const TITLE = /\x1b\]0;([^\x07\x1b]*)(?:\x07|\x1b\\)/g;
/** No title is longer; anything else that has not ended is none. */
const LONGEST = 1_000;

/** Reads how a terminal program names its window. */
export class WindowTitles {
  private unfinished = '';

  /** The last name in the text, if there is one. A name may come in two pieces. */
  read(text: string): string | undefined {
    const all = this.unfinished + text;
    const last = [...all.matchAll(TITLE)].at(-1);
    const rest = last ? all.slice(last.index + last[0].length) : all;
    const begun = rest.lastIndexOf('\x1b');
    this.unfinished = begun === -1 || rest.length - begun > LONGEST ? '' : rest.slice(begun);
    return last?.[1];
  }
}
