import type { FileLine } from '../text/fileLines';
import type { Note } from './reviews';

interface PlacedNotes {
  onLines: ReadonlyMap<FileLine, readonly Note[]>;
  /** Their lines are no longer there. */
  lost: readonly Note[];
}

/** Puts each note below its line, which may have moved since, and may stand in another group by now. */
export function placeNotes(notes: readonly Note[], lines: readonly FileLine[]): PlacedNotes {
  const onLines = new Map<FileLine, Note[]>();
  const lost: Note[] = [];
  for (const note of notes) {
    const line = nearestLine(note, lines);
    if (line) onLines.set(line, [...(onLines.get(line) ?? []), note]);
    else lost.push(note);
  }
  return { onLines, lost };
}

function nearestLine(note: Note, lines: readonly FileLine[]): FileLine | undefined {
  const distance = ({ oldNumber = 0, newNumber = 0 }: FileLine) =>
    Math.abs((note.isOnRemoved ? oldNumber : newNumber) - note.number);
  return lines
    .filter(({ kind, text }) => text === note.line && (kind === 'removed') === note.isOnRemoved)
    .reduce<FileLine | undefined>(
      (nearest, line) => (nearest && distance(nearest) <= distance(line) ? nearest : line),
      undefined,
    );
}

/** One message for the agent, which sees neither the page nor its line numbers from before. */
export function notesAsMessage(notes: readonly Note[]): string {
  const remarks = notes.map(({ path, number, isOnRemoved, line, text }) => {
    const place = isOnRemoved ? `${path}, a removed line` : `${path}:${number}`;
    return `${place}\n> ${line.trim()}\n${text.trim()}`;
  });
  return [notes.length === 1 ? 'A note on your changes:' : 'Notes on your changes:', ...remarks].join('\n\n');
}
