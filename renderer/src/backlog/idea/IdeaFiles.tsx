/*
 * Shows the files of an idea and takes new ones in three ways: through the file dialog, by
 * dropping and by pasting. All three end in `attachFiles`, and the list comes from `useIdeaFiles`.
 * `fileTarget` returns only handlers, so the element that takes the drop can be a larger one than
 * the section shown here.
 */
import { Paperclip, X } from 'lucide-react';
import { type DragEvent, useContext, useEffect, useRef } from 'react';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { FileInput } from '../../chat/AttachedFiles';
import { Button } from '../../components/basics/Button';
import { PaceContext } from '../../data/store';
import { attachFiles, sizeInWords, takeFileOff, useIdeaFiles } from './ideaFiles';

/** Sketches and other files that an agent gets to read with the idea. */
export function IdeaFiles({ idea }: { idea: BacklogTaskItem }) {
  const { data: files = [] } = useIdeaFiles(idea);
  const input = useRef<HTMLInputElement>(null);
  usePastedFiles(idea);
  return (
    <section>
      <h3 className="h4">Files</h3>
      {files.map((file) => (
        <div key={file.id} className="row-x idea-file">
          <Paperclip aria-hidden />
          <span className="cut grow" title={file.name}>
            {file.name}
          </span>
          <span className="meta dim">{sizeInWords(file.size)}</span>
          <Button
            look="bare"
            isSmall
            icon={X}
            aria-label={`Take off ${file.name}`}
            onClick={() => takeFileOff(idea, file)}
          />
        </div>
      ))}
      <Button look="bare" isSmall onClick={() => input.current?.click()}>
        + A file
      </Button>
      <FileInput inputRef={input} add={(added) => void attachFiles(idea, added)} />
    </section>
  );
}

/** What makes an element take files for the idea. Cards are dragged about, too. */
export const fileTarget = (idea: BacklogTaskItem) => ({
  onDragOver: (event: DragEvent) => {
    // A browser lets something drop only where this event is cancelled. Until then the files
    // themselves cannot be read, so only the kind of data tells them from a card.
    if (event.dataTransfer.types.includes('Files')) event.preventDefault();
  },
  onDrop: (event: DragEvent) => {
    const files = [...event.dataTransfer.files];
    // A dragged card brings no files, and its event is left untouched for other handlers.
    if (files.length === 0) return;
    event.preventDefault();
    void attachFiles(idea, files);
  },
});

/** Wherever the focus is, unless a field there takes files itself. Texts are pasted as usual. */
function usePastedFiles(idea: BacklogTaskItem): void {
  const isVisible = useContext(PaceContext) === 'frame';
  // The listener below outlives many renders. Reading the idea through this ref gives it the
  // newest one without registering again at each change.
  const latest = useRef(idea);
  useEffect(() => {
    latest.current = idea;
  });
  useEffect(() => {
    if (!isVisible) return;
    const paste = ({ clipboardData, defaultPrevented }: ClipboardEvent) => {
      // A field that has taken the paste itself has cancelled the event, and its files must not be
      // attached a second time.
      const files = defaultPrevented ? [] : [...(clipboardData?.files ?? [])];
      if (files.length > 0) void attachFiles(latest.current, files);
    };
    document.addEventListener('paste', paste);
    return () => document.removeEventListener('paste', paste);
  }, [isVisible]);
}
