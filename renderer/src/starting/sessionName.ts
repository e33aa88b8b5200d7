const LONGEST_TITLE = 48;
const SHORTEST_CLAUSE = 12;
/** "without losing their" */
const DANGLING_WORDS =
  /([\s,;:]+(an?|the|my|your|his|her|its|our|their|this|that|(with|without|of|for|to|in|on|at|by|from|as|or)(\s\w+ing)?))+$/i;

/** What a session is called that begins with this prompt: its first sentence, or as much of it as fits and has sense. */
export function titleOf(prompt: string): string {
  const [line = ''] = prompt.trim().split('\n');
  const [sentence = ''] = line.split(/(?<=[.!?])\s/);
  const title = sentence.replace(/[.:;,\s]+$/, '');
  if (title.length <= LONGEST_TITLE) return title;
  const words = title
    .slice(0, LONGEST_TITLE + 1)
    .replace(/[\s,;:]+\S*$/, '')
    .replace(DANGLING_WORDS, '')
    .slice(0, LONGEST_TITLE);
  const [, clause = ''] = /^(.*?),? (?:and|but|so|then|which|because|when|while)\b/i.exec(words) ?? [];
  return clause.length >= SHORTEST_CLAUSE ? clause : words;
}

/** The same as the name of a branch and its folder. */
export const branchNameOf = (title: string): string =>
  title
    .normalize('NFKD')
    .replace(/\p{M}/gu, '') // accents, now by themselves
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
