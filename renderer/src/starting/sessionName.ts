const LONGEST_TITLE = 48;

/** What a session is called that begins with this prompt: its first sentence, or as many words as fit. */
export function titleOf(prompt: string): string {
  const [line = ''] = prompt.trim().split('\n');
  const [sentence = ''] = line.split(/(?<=[.!?])\s/);
  const title = sentence.replace(/[.:;,\s]+$/, '');
  if (title.length <= LONGEST_TITLE) return title;
  return title
    .slice(0, LONGEST_TITLE + 1)
    .replace(/[\s,;:]+\S*$/, '')
    .slice(0, LONGEST_TITLE);
}

/** The same as the name of a branch and its folder. */
export const branchNameOf = (title: string): string =>
  title
    .normalize('NFKD')
    .replace(/\p{M}/gu, '') // accents, now by themselves
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '');
