/*
 * Shows one file of the worktree with its path and size, and a way to its diff if it is among the
 * session's changes. The text comes from useFile already lined up, and the list of changes is
 * asked separately, so the file does not wait for it.
 */
import type { Session } from '../../../../shared/types/session';
import { Button } from '../../components/basics/Button';
import { FilePath } from '../../components/diff/FilePath';
import { Placeholder } from '../../components/states/Placeholder';
import { Quiet } from '../../components/states/Quiet';
import { inBytes } from '../../components/words';
import { useChanges } from '../diff/changeQueries';
import { allChanges } from '../diff/changes';
import { showChange } from '../diff/openChanges';
import { FileLines } from '../text/FileLines';
import { useFile } from './fileQueries';

/** One file, as it is in the worktree now. */
export function OpenFile({ session, path }: { session: Session; path: string }) {
  const query = useFile(session, path);
  const changes = useChanges(session).data;
  // Undefined until the changes are read, so the button appears only once the path is found among
  // them.
  const isChanged = changes && allChanges(changes.groups).some((change) => change.path === path);
  // Before the first answer everything here is missing and the size counts as 0. While the same
  // path is read again, useFile still gives the earlier lines, so the placeholder does not return.
  const { lined, size = 0, unviewableReason } = query.data ?? {};
  return (
    <section className="reading" aria-label={path}>
      <header className="file-head">
        <FilePath path={path} />
        <span className="dim">{inBytes(size)}</span>
        <span className="grow" />
        {isChanged && (
          <Button look="bare" isSmall onClick={() => showChange(session.id, path)}>
            Show what changed
          </Button>
        )}
      </header>
      {!query.data && <Placeholder what={path} query={query} />}
      {unviewableReason && (
        <Quiet
          title="It cannot be shown here"
          about={unviewableReason === 'binary' ? 'It is no text.' : 'It is longer than 1 MB.'}
        />
      )}
      {lined && <FileLines file={lined} label={`Lines of ${path}`} layout="whole" />}
    </section>
  );
}
