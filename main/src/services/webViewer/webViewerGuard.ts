/** Which addresses a tab may load, and how they are told to others. */

/** The address in its ordinary form, or null. `base` is what a relative one starts from. */
export function resolveViewableUrl(raw: string, base?: string): string | null {
  const text = raw.trim();
  if (!text || !URL.canParse(text, base)) return null;
  const url = new URL(text, base);
  return ['http:', 'https:'].includes(url.protocol) ? url.href : null;
}

/** Scheme, host and port: all that agents, consent and the trail may know of an address. */
export function redactToOrigin(url: string | null | undefined): string | null {
  if (!url || !URL.canParse(url)) return null;
  const { origin } = new URL(url);
  return origin === 'null' ? null : origin;
}
