import { Paperclip, X } from 'lucide-react';
import { type ChangeEvent, type Ref } from 'react';
import { Button } from '../components/basics/Button';
import { fileNameOf } from './attachments';
import type { Attachments } from './useAttachments';

/** What goes with the next message. */
export function AttachedFiles({ paths, lengths, remove }: Attachments) {
  return paths.map((path) => (
    <div className="queued" key={path}>
      <Paperclip aria-hidden />
      <span className="cut grow" title={path}>
        {fileNameOf(path)} {lengths.has(path) && <small className="dim">{lengths.get(path)}</small>}
      </span>
      <Button
        look="bare"
        isSmall
        icon={X}
        aria-label={`Remove ${fileNameOf(path)}`}
        onClick={() => remove(path)}
      />
    </div>
  ));
}

/** The browser's own dialog, opened by whoever has the reference. */
export function FileInput({ inputRef, add }: { inputRef: Ref<HTMLInputElement> } & Pick<Attachments, 'add'>) {
  const take = ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    add([...(currentTarget.files ?? [])]);
    currentTarget.value = ''; // or the same file could not be chosen again
  };
  return <input ref={inputRef} type="file" multiple hidden aria-hidden tabIndex={-1} onChange={take} />;
}
