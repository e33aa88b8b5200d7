/** The text as TOML reads it. A half of a character, which no file can hold, becomes U+FFFD. */
export function tomlBasicString(text: string): string {
  const wellFormed = text.replace(/\p{Surrogate}/gu, '\ufffd');
  return JSON.stringify(wellFormed).replaceAll('\u007f', '\\u007f'); // the only character about which the two differ
}
