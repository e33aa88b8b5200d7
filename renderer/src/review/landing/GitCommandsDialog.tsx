/*
 * Shows the git commands for landing a session's branch by hand, either as one commit or with its
 * commits kept. A shared value holds the session it is shown for: showGitCommands sets it from
 * anywhere, the dialog listens, and closing clears it. So one mounted dialog serves every caller.
 */
import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { CopyLine } from '../../components/basics/CopyLine';
import { Segments } from '../../components/basics/Segments';
import { Placeholder } from '../../components/states/Placeholder';
import { queries } from '../../data/mainProcess';
import { useValue, Value } from '../../data/store';
import { Dialog } from '../../overlays/Dialog';

/**
 * Undefined means closed; there is no separate flag for it.
 */
const shownFor = new Value<string | undefined>(undefined);

export const showGitCommands = (sessionId: string): void => shownFor.set(sessionId);

/** For whoever lands a branch by hand. */
export function GitCommandsDialog() {
  const sessionId = useValue(shownFor);
  return (
    <Dialog label="Land it by hand" isOpen={sessionId !== undefined} onClose={() => shownFor.set(undefined)}>
      {sessionId && <Commands sessionId={sessionId} />}
    </Dialog>
  );
}

/**
 * Exists only while a session is set, so each opening begins with the squash way again.
 */
function Commands({ sessionId }: { sessionId: string }) {
  const [way, chooseWay] = useState<'squash' | 'merge'>('squash');
  // One answer holds the lines of both ways, so switching between them asks nothing new. A line
  // that starts with # is shown as prose without its first two characters, so "# Then push" reads
  // "Then push"; the others can be copied.
  const query = useQuery({
    ...queries.sessionGit.getGitCommands.queryOptions({ sessionId }),
  });
  return (
    <>
      <header className="dialog-head">
        <h2 className="title grow">Land {query.data?.branchName} by hand</h2>
        <Segments
          label="Commits"
          options={[
            { id: 'squash', label: 'One commit' },
            { id: 'merge', label: 'Keep its commits' },
          ]}
          value={way}
          onChange={chooseWay}
        />
      </header>
      <div className="git-commands">
        {query.data ? (
          query.data[way].map((line, index) =>
            line.startsWith('#') ? <p key={index}>{line.slice(2)}</p> : <CopyLine key={index} text={line} />,
          )
        ) : (
          <Placeholder what="The commands" query={query} />
        )}
      </div>
    </>
  );
}
