/**
 * Writes out the characters that change the direction of a text. Undrawn they let a command that runs stand behind a
 * "#", and code in what looks like a comment.
 */
export function withShownDirections(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, (one) => `\\u${one.charCodeAt(0).toString(16)}`);
}
