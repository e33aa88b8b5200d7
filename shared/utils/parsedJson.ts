/** The value in a stored text; undefined for an empty text and for one that is not JSON. */
export function parsedJson(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined; // stored texts outlive the release that wrote them; each reader has its own empty answer
  }
}
