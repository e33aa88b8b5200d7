/** Splits a markdown document into its leading block of flat `key: value` lines and the rest. */
export function parseMarkdownFrontmatter(text: string): {
  frontmatter: Record<string, string>;
  body: string;
} {
  const block = /^---\r?\n(.*?)\r?\n---(?:\r?\n)?/s.exec(text);
  if (!block) return { frontmatter: {}, body: text };
  const entries = (block[1] ?? '').split(/\r?\n/).flatMap((line) => {
    const [, key, value] = /^([\w-]+)\s*:(.*)$/.exec(line) ?? [];
    return key === undefined || value === undefined ? [] : [[key, unquoted(value.trim())] as const];
  });
  return { frontmatter: Object.fromEntries(entries), body: text.slice(block[0].length) };
}

function unquoted(value: string): string {
  return /^(["']).*\1$/.test(value) ? value.slice(1, -1) : value;
}
