/**
 * Puts a tag ahead of everything but the doctype, without which the page would be drawn by other rules. What counts
 * as white space before it is the parser's own list: after anything else, a doctype is ignored.
 */
export function injectAfterLeadingDoctype(html: string, tag: string): string {
  const start = /^[ \t\n\f\r]*<!doctype[^>]*>/i.exec(html)?.[0] ?? '';
  return start + tag + html.slice(start.length);
}

/** The page under a policy that nothing in it can loosen. */
export function withContentPolicy(html: string, policy: string): string {
  return injectAfterLeadingDoctype(html, `<meta http-equiv="Content-Security-Policy" content="${policy}">`);
}
