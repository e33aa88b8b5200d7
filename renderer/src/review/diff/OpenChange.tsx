/*
 * Shows the file being read: a head with its path, counts and actions, and below it the lines or
 * the reason why there are none. A change with a setAside reason is held back until somebody asks,
 * and since Comparison is mounted only then, this component doesn't load its text before.
 * Comparison fetches the file and decides between waiting, lines and a message.
 */
import { useState } from 'react';
import type { Session } from '../../../../shared/types/session';
import { ActionButton } from '../../actions/ActionButton';
import type { Action } from '../../actions/action';
import { Button } from '../../components/basics/Button';
import { Counts } from '../../components/basics/Counts';
import { FilePath } from '../../components/diff/FilePath';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { openFile } from '../files/openFiles';
import type { LinedFile } from '../text/fileLines';
import { ChangedLines } from './ChangedLines';
import { useChangedFile } from './changeQueries';
import type { Change, Changes } from './changes';

interface OpenChangeProps {
  session: Session;
  change: Change;
  changes: Changes;
  seen: Action;
}

/** The file that the person reads right now. */
export function OpenChange({ session, change, changes, seen }: OpenChangeProps) {
  const { id, path, additions, deletions, setAside } = change;
  // Holds an id rather than a yes or no, because this state outlives a move to the next file.
  // Showing one large file therefore doesn't unfold the next, and asking for a second one folds
  // the first again.
  const [wantedId, want] = useState<string>();
  return (
    <section className="reading" aria-label={path}>
      <header className="file-head">
        <FilePath path={path} />
        <span>
          <Counts added={additions} removed={deletions} />
        </span>
        <span className="grow" />
        <Button look="bare" isSmall onClick={() => openFile(session.id, path)}>
          Open file
        </Button>
        <ActionButton action={seen} look="bare" isSmall />
      </header>
      {setAside && id !== wantedId ? (
        <Quiet title="Left out for now" about={setAside}>
          <Button onClick={() => want(id)}>Show it</Button>
        </Quiet>
      ) : (
        <Comparison session={session} change={change} changes={changes} />
      )}
    </section>
  );
}

function Comparison({ session, change, changes }: Omit<OpenChangeProps, 'seen'>) {
  const query = useChangedFile(session.id, change, changes);
  // Undefined means not read yet, while null is an answer: the diff held no file for this path.
  if (query.data === undefined) return <Placeholder what={change.path} query={query} />;
  if (query.data && query.data.passages.length > 0) {
    // By its path alone, the same file in another group would pass for this one.
    return <ChangedLines key={change.scope} sessionId={session.id} path={change.path} file={query.data} />;
  }
  return <Quiet title="No lines to compare" about={whyNoLines(change, query.data)} />;
}

/**
 * The order matters: null has to go first, as the other cases read from the file. A pure rename
 * has an earlierPath but no passages, so it is explained before the guess about rights or
 * emptiness.
 */
function whyNoLines({ scope }: Change, file: LinedFile | null): string {
  if (!file) return scope === 'untracked' ? 'It is no text, or longer than 1 MB.' : 'It is as it was again.';
  if (file.earlierPath) return `It was ${file.earlierPath} before, with the same lines.`;
  return file.isBinary ? 'It is no text.' : 'Only its rights have changed, or it is empty.';
}
