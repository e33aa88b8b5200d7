import { counted } from '../../components/words';
import type { FileLine, LinedFile, Passage } from './fileLines';

/** What stands at one height: a title between passages, or a line. Side by side that is two, before and after. */
export type Row =
  { kind: 'title'; text: string } | { kind: 'lines'; lines: readonly (FileLine | undefined)[] };

export function rowsOf({ passages }: LinedFile, isSideBySide: boolean): Row[] {
  return passages.flatMap((passage) => {
    const text = titleOf(passage);
    const lines = isSideBySide ? inPairs(passage.lines) : passage.lines.map((line) => [line]);
    return [
      ...(text ? [{ kind: 'title' as const, text }] : []),
      ...lines.map((beside) => ({ kind: 'lines' as const, lines: beside })),
    ];
  });
}

function titleOf({ heading, hiddenLines }: Passage): string {
  const hidden = hiddenLines > 0 && `${counted(hiddenLines, 'line')} hidden`;
  return [heading, hidden].filter(Boolean).join(' · ');
}

/** New lines stand beside those that they replace. */
function inPairs(lines: readonly FileLine[]): (FileLine | undefined)[][] {
  const pairs: (FileLine | undefined)[][] = [];
  let removed: FileLine[] = [];
  const putRemoved = () => {
    pairs.push(...removed.map((line) => [line, undefined]));
    removed = [];
  };
  for (const line of lines) {
    if (line.kind === 'removed') removed.push(line);
    else if (line.kind === 'added') pairs.push([removed.shift(), line]);
    else {
      putRemoved();
      pairs.push([line, line]);
    }
  }
  putRemoved();
  return pairs;
}
