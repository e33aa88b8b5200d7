/** How full an agent's context is: "950", "76k". */
export function formatContextTokens(tokens: number): string {
  return tokens < 1000 ? String(tokens) : `${Math.round(tokens / 1000)}k`;
}
