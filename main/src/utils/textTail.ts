/** The last characters of a text that only ever grows. */
export class TextTail {
  private text = '';

  constructor(private readonly limit: number) {}

  append(chunk: string): void {
    this.text += chunk;
    // A cut copies the whole rest, so it waits until half of the text can go.
    if (this.text.length > 2 * this.limit) this.text = this.toString();
  }

  toString(): string {
    return this.text.slice(-this.limit);
  }
}
