import type { Passage } from './fileLines';

const DEFINITION =
  /\b(?:function\*?|class|def|fn|func|interface|struct|enum|trait|impl|module|type|namespace)\s+([\w$.:]+)/;
const nameIn = (text: string): string | undefined => DEFINITION.exec(text)?.[1];

/** What a passage is about: the definition in which its first change stands. Git knows the one before the passage. */
export function subjectOf({ heading, lines }: Passage): string {
  const firstChange = lines.findIndex(({ kind }) => kind !== 'same');
  const before = lines.slice(0, firstChange + 1).map(({ text }) => text);
  return [heading, ...before].map(nameIn).findLast(Boolean) ?? '';
}
