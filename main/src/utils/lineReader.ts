import { StringDecoder } from 'node:string_decoder';

/** Cuts a byte stream into lines. An unfinished line waits for the next chunk. */
export class LineReader {
  private readonly decoder = new StringDecoder('utf8'); // a chunk may end inside a character
  private unfinished = '';
  /** The length of the line that waits, so that callers can refuse one that never ends. */
  unfinishedBytes = 0;

  read(chunk: Buffer): string[] {
    const lastLineFeed = chunk.lastIndexOf('\n');
    this.unfinishedBytes =
      lastLineFeed < 0 ? this.unfinishedBytes + chunk.length : chunk.length - lastLineFeed - 1;
    const lines = this.decoder.write(chunk).split('\n');
    lines[0] = this.unfinished + lines[0];
    this.unfinished = lines.pop() ?? '';
    return lines;
  }
}
