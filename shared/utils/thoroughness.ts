/** How finished a project's solution has to be. Stored per project; anything else means nobody said. */
export const SOLUTION_THOROUGHNESS_LEVELS = ['prototype', 'v1', 'production'] as const;
export type SolutionThoroughness = (typeof SOLUTION_THOROUGHNESS_LEVELS)[number];

const ANY_HEADING = /^#{1,6}(\s|$)/;
const DECLARING_HEADING = /^#{1,6}\s+solution thoroughness\b/i;
const LEVEL_WORD = /\b(prototype|v1|production)\b/i;

/**
 * The level that a project brief declares: the line "THOROUGHNESS: <level>", or else the first level word
 * under the heading "Solution thoroughness". Null when it declares none; no other text is asked.
 */
export function parseThoroughnessDeclaration(brief: unknown): SolutionThoroughness | null {
  if (typeof brief !== 'string') return null;
  const lines = brief.split(/\r?\n/);
  for (const line of lines) {
    const flagged = levelIn(/^\s*THOROUGHNESS\s*:\s*(\S+)\s*$/.exec(line)?.[1]);
    if (flagged) return flagged;
  }
  const heading = lines.findIndex((line) => DECLARING_HEADING.test(line));
  if (heading < 0) return null;
  const rest = lines.slice(heading + 1);
  const nextHeading = rest.findIndex((line) => ANY_HEADING.test(line));
  const section = nextHeading < 0 ? rest : rest.slice(0, nextHeading);
  return levelIn(LEVEL_WORD.exec(section.join('\n'))?.[0]);
}

function levelIn(word: string | undefined): SolutionThoroughness | null {
  return SOLUTION_THOROUGHNESS_LEVELS.find((level) => level === word?.toLowerCase()) ?? null;
}
