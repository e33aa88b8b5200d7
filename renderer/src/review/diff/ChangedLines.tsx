/*
 * Shows the changed lines of one file with the review notes below them, and lets a new note begin
 * on a line. The passages are flattened into one list, against which the chosen place and the
 * notes are matched again whenever the file is read anew. The key and the button at the chosen
 * line share one action, while the button at a pointed line goes straight to noteOn.
 */
import { useMemo, useState } from 'react';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { Button } from '../../components/basics/Button';
import { useValue } from '../../data/store';
import { FileLines } from '../text/FileLines';
import type { FileLine, LinedFile } from '../text/fileLines';
import { diffLayout } from './layout';
import { NoteBelow } from './NoteBelow';
import { placeNotes } from './notePlaces';
import { startNote } from './notes';
import { useReview } from './reviews';

interface ChangedLinesProps {
  sessionId: string;
  path: string;
  file: LinedFile;
}

/** What changed in a file, with the notes on it. */
export function ChangedLines({ sessionId, path, file }: ChangedLinesProps) {
  const { notes } = useReview(sessionId);
  // Looks at the notes of the whole session, so one being written in another file hides the
  // buttons here as well.
  const isWriting = notes.some(({ state }) => state === 'writing');
  const lines = useMemo(() => file.passages.flatMap((passage) => passage.lines), [file]);
  // Beside a new or removed file there would be nothing.
  const hasTwoSides = lines.some(({ kind }) => kind !== lines[0]?.kind);
  const layout = useValue(diffLayout);
  // Every reading brings other lines, so the choice is a place.
  const placeOf = ({ kind, oldNumber, newNumber }: FileLine): string =>
    `${path}:${kind === 'removed' ? `-${oldNumber}` : newNumber}`;
  const [chosenPlace, choosePlace] = useState<string>();
  const chosen = lines.find((line) => placeOf(line) === chosenPlace);

  const noteOn = (line: FileLine) => {
    choosePlace(placeOf(line));
    startNote(sessionId, line, path);
  };
  const note: Action = {
    id: 'review.note',
    label: 'Note',
    keys: 'c',
    run: () => {
      // Without a chosen line the note goes to the first added or removed one; a file that has
      // neither gets none.
      const line = chosen ?? lines.find(({ kind }) => kind !== 'same');
      if (line) noteOn(line);
    },
  };
  useActions([note]);

  const { below, lost } = useMemo(() => {
    const placed = placeNotes(
      notes.filter((written) => written.path === path),
      lines,
    );
    const drawn = [...placed.onLines].map(([line, written]) => {
      const content = (
        <div>
          {written.map((one) => (
            <NoteBelow key={one.id} sessionId={sessionId} note={one} />
          ))}
        </div>
      );
      return [line, content] as const;
    });
    // Notes that found no line are drawn above the file, except those already sent.
    return { below: new Map(drawn), lost: placed.lost.filter(({ state }) => state !== 'sent') };
  }, [notes, path, lines, sessionId]);

  return (
    <>
      {lost.map((one) => (
        <NoteBelow key={one.id} sessionId={sessionId} note={one} isLost />
      ))}
      <FileLines
        file={file}
        label={`Changed lines of ${path}`}
        layout={hasTwoSides ? layout : 'unified'}
        chosen={chosen}
        chosenAction={!isWriting && <ActionButton action={note} isSmall />}
        pointedAction={(line) =>
          !isWriting && (
            <Button isSmall tabIndex={-1} onClick={() => noteOn(line)}>
              Note
            </Button>
          )
        }
        below={below}
        onChoose={(line) => choosePlace(placeOf(line))}
      />
    </>
  );
}
