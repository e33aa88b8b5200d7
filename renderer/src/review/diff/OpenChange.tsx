import { type ReactNode, useMemo, useState } from 'react';
import type { Session } from '../../../../shared/types/session';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { useActions } from '../../actions/keyboard';
import { Button } from '../../components/basics/Button';
import { Counts } from '../../components/basics/Counts';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { openFile } from '../files/openFiles';
import { FileLines } from '../text/FileLines';
import type { FileLine, LinedFile } from '../text/fileLines';
import { useChangedFile } from './changeQueries';
import type { Change, Changes } from './changes';
import { NoteBelow } from './NoteBelow';
import { placeNotes, startNote } from './notes';
import { useReview } from './reviews';

interface OpenChangeProps {
  session: Session;
  change: Change;
  changes: Changes;
  isSideBySide: boolean;
  seen: Action;
}

/** The file that the person reads right now. */
export function OpenChange({ session, change, changes, isSideBySide, seen }: OpenChangeProps) {
  const [isWanted, setWanted] = useState(false);
  const { path, additions, deletions, setAside } = change;
  return (
    <section className="reading" aria-label={path}>
      <header className="file-head">
        <b className="cut" title={path}>
          {path}
        </b>
        <span>
          <Counts added={additions} removed={deletions} />
        </span>
        <span className="grow" />
        <Button look="bare" isSmall onClick={() => openFile(session.id, path)}>
          Open file
        </Button>
        <ActionButton action={seen} look="bare" isSmall />
      </header>
      {setAside && !isWanted ? (
        <Quiet title="Left out for now" about={setAside}>
          <Button onClick={() => setWanted(true)}>Show it</Button>
        </Quiet>
      ) : (
        <ChangedLines session={session} change={change} changes={changes} isSideBySide={isSideBySide} />
      )}
    </section>
  );
}

function ChangedLines({ session, change, changes, isSideBySide }: Omit<OpenChangeProps, 'seen'>) {
  const query = useChangedFile(session, change, changes);
  if (query.data === undefined) return <Placeholder what={change.path} query={query} />;
  if (!query.data || query.data.isBinary || query.data.passages.length === 0) {
    return <Quiet title="No lines to compare" about={whyNoLines(query.data)} />;
  }
  return <Lines session={session} path={change.path} file={query.data} isSideBySide={isSideBySide} />;
}

function whyNoLines(file: LinedFile | null): string {
  if (!file) return 'The file is as it was, is no text, or is longer than 1 MB.';
  if (file.earlierPath) return `It was ${file.earlierPath} before, with the same lines.`;
  return file.isBinary ? 'It is no text.' : 'Only its rights have changed, or it is empty.';
}

interface LinesProps {
  session: Session;
  path: string;
  file: LinedFile;
  isSideBySide: boolean;
}

function Lines({ session, path, file, isSideBySide }: LinesProps) {
  const { notes } = useReview(session.id);
  const [chosenPlace, choosePlace] = useState<string>();
  const lines = useMemo(() => file.passages.flatMap((passage) => passage.lines), [file]);
  const chosen = lines.find((line) => placeOf(line) === chosenPlace);

  const noteHere = () => {
    const line = chosen ?? lines.find(({ kind }) => kind !== 'same');
    if (!line) return;
    choosePlace(placeOf(line));
    startNote(session.id, line, path);
  };
  const note: Action = { id: 'review.note', label: 'Note', keys: 'c', run: noteHere };
  useActions([note]);

  const placed = useMemo(
    () =>
      placeNotes(
        notes.filter((written) => written.path === path),
        file,
      ),
    [notes, path, file],
  );
  const isWriting = notes.some(({ state }) => state === 'writing');
  const below = new Map<FileLine, ReactNode>();
  for (const [line, written] of placed.onLines) {
    below.set(
      line,
      written.map((one) => <NoteBelow key={one.id} sessionId={session.id} note={one} />),
    );
  }
  return (
    <>
      {placed.lost
        .filter(({ state }) => state !== 'sent')
        .map((one) => (
          <NoteBelow key={one.id} sessionId={session.id} note={one} isLost />
        ))}
      <FileLines
        file={file}
        label={`Changed lines of ${path}`}
        isSideBySide={isSideBySide}
        chosen={chosen}
        chosenAction={!isWriting && <ActionButton action={note} isSmall />}
        below={below}
        onChoose={(line) => choosePlace(placeOf(line))}
      />
    </>
  );
}

const placeOf = ({ kind, oldNumber, newNumber }: FileLine) =>
  kind === 'removed' ? `-${oldNumber}` : `${newNumber}`;
