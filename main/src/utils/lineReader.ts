import { StringDecoder } from 'node:string_decoder';

/** Cuts a byte stream into lines. An unfinished line waits for the next chunk. */
export class LineReader {
  private readonly decoder = new StringDecoder('utf8'); // a chunk may end inside a character
  private unfinished = '';

  read(chunk: Buffer): string[] {
    const lines = this.decoder.write(chunk).split('\n');
    lines[0] = this.unfinished + lines[0];
    this.unfinished = lines.pop() ?? '';
    return lines;
  }
}
