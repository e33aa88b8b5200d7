import { pathOfFile } from '../data/requests';
import { attempt, showToast } from '../overlays/toastMessages';

interface FolderDropListener {
  /** Something that may be a folder is held over the window, or no longer. */
  onHover: (isOver: boolean) => void;
  onDrop: (path: string) => void;
}

/**
 * Takes folders that are dropped anywhere on the window. What a part of the page takes for itself is left to it.
 * Answers the way to stop.
 */
export function watchFolderDrops({ onHover, onDrop }: FolderDropListener): () => void {
  const isOurs = (event: DragEvent) => !event.defaultPrevented && event.dataTransfer?.types.includes('Files');
  const hold = (event: DragEvent) => {
    // Files say what they are, folders do not.
    onHover(Boolean(isOurs(event)) && event.dataTransfer?.items[0]?.type === '');
    if (isOurs(event)) event.preventDefault(); // the browser would open it in place of the page
  };
  const leave = (event: DragEvent) => event.relatedTarget === null && onHover(false);
  const drop = (event: DragEvent) => {
    onHover(false);
    if (!isOurs(event)) return;
    event.preventDefault();
    const [item] = event.dataTransfer?.items ?? [];
    const folder = item?.webkitGetAsEntry()?.isDirectory && item.getAsFile();
    if (folder) void attempt(async () => onDrop(await pathOfFile(folder)));
    else showToast({ text: 'Drop a folder to open it as a project.' });
  };
  window.addEventListener('dragover', hold);
  window.addEventListener('dragleave', leave);
  window.addEventListener('drop', drop);
  return () => {
    window.removeEventListener('dragover', hold);
    window.removeEventListener('dragleave', leave);
    window.removeEventListener('drop', drop);
  };
}
