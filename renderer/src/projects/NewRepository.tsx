/*
 * Asks in a dialog whether git may begin a repository in a folder that has none. When creating a
 * project is refused for that reason, addFolder puts the path into folderInQuestion, and this
 * value alone opens the dialog. Agreeing calls addFolder again with initGit set.
 */
import { Button } from '../components/basics/Button';
import { nameInPath } from '../components/words';
import { useValue } from '../data/store';
import { Dialog } from '../overlays/Dialog';
import { attempt } from '../overlays/toastMessages';
import { addFolder, folderInQuestion } from './addProject';

/** Asks before a folder without a history gets one. */
export function NewRepository() {
  const path = useValue(folderInQuestion);
  const close = () => folderInQuestion.set(undefined);
  const begin = () => {
    // The path was read while drawing, so it outlasts the emptied value. Closing first also leaves
    // alone a path that addFolder may put in question again.
    close();
    if (path) void attempt(() => addFolder(path, true));
  };
  const name = nameInPath(path ?? '');
  return (
    <Dialog label={`Keep a history of ${name}?`} isOpen={path !== undefined} onClose={close}>
      <div className="dialog-text">
        <h2 className="title">{name} has no history yet</h2>
        <p>
          Agents work on copies of a git repository, and this folder is none. Git can begin one in it now,
          with all files but installed packages and .env files. They stay as they are.
        </p>
        <code>{path}</code>
      </div>
      <div className="dialog-foot">
        <span className="grow" />
        <Button onClick={close}>Leave it</Button>
        <Button look="main" onClick={begin}>
          Begin a history
        </Button>
      </div>
    </Dialog>
  );
}
