import { markChangedWords } from './changedWords';
import { colourLines } from './colours';
import { subjectOf } from './definitions';
import type { LinedFile } from './fileLines';
import { fingerprintOf } from './fingerprint';
import { linesOf, type ParsedFile, parseDiff } from './parseDiff';

/** The files of a diff, ready to draw. */
export function lineUpDiff(diff: string): ParsedFile[] {
  const files = parseDiff(diff);
  for (const file of files) {
    file.fingerprint = fingerprintOf(file);
    const { path, earlierPath = path, passages } = file;
    for (const passage of passages) {
      const { lines } = passage;
      passage.heading = subjectOf(passage);
      // What is new reads on across what is gone, and the other way round.
      const before = lines.filter(({ kind }) => kind !== 'added');
      const after = lines.filter(({ kind }) => kind !== 'removed');
      colourLines(before, earlierPath);
      colourLines(after, path);
      markChangedWords(lines);
    }
  }
  return files;
}

/** A whole file, ready to draw. */
export function lineUpText(text: string, path: string): LinedFile {
  const lines = linesOf(text).map((line, index) => ({
    kind: 'same' as const,
    text: line,
    inks: '',
    newNumber: index + 1,
  }));
  colourLines(lines, path);
  return { isBinary: false, passages: [{ heading: '', hiddenLines: 0, lines }] };
}
