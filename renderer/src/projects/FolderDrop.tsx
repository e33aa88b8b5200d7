import { FolderOpen } from 'lucide-react';
import { useEffect } from 'react';
import { useValue, Value } from '../data/store';
import { attempt } from '../overlays/toastMessages';
import { addFolder } from './addProject';
import { watchFolderDrops } from './folderDrop';

/** Whether a folder is held over the window. */
export const isFolderOver = new Value(false);

/** A folder that is dropped on the window becomes a project. */
export function FolderDrop() {
  useEffect(
    () =>
      watchFolderDrops({
        onHover: isFolderOver.set,
        onDrop: (path) => void attempt(() => addFolder(path)),
      }),
    [],
  );
  if (!useValue(isFolderOver)) return null;
  return (
    <div className="drop-hint">
      <FolderOpen aria-hidden /> Let go to open it as a project
    </div>
  );
}
