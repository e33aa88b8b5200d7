/*
 * Lets a person write an item's title, summary and text while the item itself may change. The
 * edits belong to the parent: each keystroke and each choice in a `Clash` makes new ones and hands
 * them up through `onChange`. Fields show `textNow`, which joins item and edits. Saving sends only
 * the patch made from the edits, and stays blocked while a clash is open or the title is blank.
 */
import { useState } from 'react';
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import { useActions } from '../../actions/keyboard';
import { Button } from '../../components/basics/Button';
import { EntryError } from '../../components/basics/EntryError';
import { Field, TextArea } from '../../components/basics/Field';
import { UnsavedWork } from '../../components/documents/UnsavedWork';
import { reasonOf } from '../../data/answers';
import { mainProcess } from '../../data/mainProcess';
import {
  clashes,
  type Edits,
  keepMine,
  patchOf,
  type TextField,
  takeTheirs,
  textNow,
  withEdit,
} from './edits';

interface EntityEditorProps {
  item: BacklogTaskItem;
  edits: Edits;
  onChange: (edits: Edits) => void;
  onSaved: (edits: Edits) => void;
  onClose: () => void;
}

const FIELD_NAMES: Record<TextField, string> = { title: 'Title', summary: 'In one sentence', body: 'Text' };

/** Title, summary and text while the person writes them. */
export function EntityEditor({ item, edits, onChange, onSaved, onClose }: EntityEditorProps) {
  // Why the last attempt to save failed. The editor stays open then, with the edits as they were.
  const [refusal, setRefusal] = useState<string>();
  const open = clashes(edits, item);
  const isUntitled = textNow(item, edits, 'title').trim() === '';
  // Both the key and the button are disabled by this reason. `save` does not check it, so another
  // caller would have to. A missing title is named before a clash.
  const reason = isUntitled ? 'It needs a title' : open.length > 0 ? 'Choose a text first' : undefined;

  const save = async () => {
    try {
      // The version is that of the item as it stands now, not of the moment when writing began.
      // After a change by others it no longer stops the save, which is why clashes must be settled
      // beforehand.
      const { id: taskId, project_id: projectId, version: expectedVersion } = item;
      await mainProcess.tasks.update.mutate({ projectId, taskId, expectedVersion, ...patchOf(edits) });
      // The parent is told which edits were saved before the editor closes; a refused save reaches
      // neither call.
      onSaved(edits);
      onClose();
    } catch (error) {
      setRefusal(reasonOf(error));
    }
  };
  const discard = () => {
    // Empty edits mean that nothing differs from the item.
    onChange({});
    onClose();
  };
  useActions([
    {
      id: 'backlog.save',
      label: 'Save',
      keys: 'mod+s',
      disabledBecause: () => reason,
      run: () => void save(),
    },
  ]);

  const entry = (field: TextField) => ({
    label: FIELD_NAMES[field],
    placeholder: FIELD_NAMES[field],
    value: textNow(item, edits, field),
    onChange: ({ currentTarget }: { currentTarget: { value: string } }) =>
      onChange(withEdit(edits, item, field, currentTarget.value)),
  });
  // Escape closes without calling `onChange`, so unsaved edits stay with the parent. Only
  // `discard` drops them.
  return (
    <div className="entity-editor" data-keeps-escape onKeyDown={({ key }) => key === 'Escape' && onClose()}>
      <Field autoFocus {...entry('title')} />
      <TextArea {...entry('summary')} rows={2} />
      <TextArea {...entry('body')} rows={8} />
      {open.map((field) => (
        <Clash
          key={field}
          name={FIELD_NAMES[field]}
          theirs={item[field] ?? ''}
          onKeepMine={() => onChange(keepMine(edits, item, field))}
          onTakeTheirs={() => onChange(takeTheirs(edits, field))}
        />
      ))}
      {refusal && <EntryError>{refusal}</EntryError>}
      {Object.keys(edits).length > 0 && (
        <UnsavedWork
          what="Not saved yet"
          disabledBecause={reason}
          onSave={() => void save()}
          onDiscard={discard}
        >
          {null}
        </UnsavedWork>
      )}
    </div>
  );
}

interface ClashProps {
  name: string;
  /**
   * An empty string stands for a field that others have emptied or that has no value; `Clash` then
   * says so in words.
   */
  theirs: string;
  onKeepMine: () => void;
  onTakeTheirs: () => void;
}

/** Nobody waits for this choice, so nothing about it is red. */
function Clash({ name, theirs, onKeepMine, onTakeTheirs }: ClashProps) {
  return (
    <div className="sure" role="group" aria-label={`${name} was changed meanwhile`}>
      <b>{name} was changed meanwhile</b>
      <p>{theirs || 'It is empty now.'}</p>
      <div className="row-x">
        <Button isSmall onClick={onKeepMine}>
          Keep mine
        </Button>
        <Button isSmall onClick={onTakeTheirs}>
          Take theirs
        </Button>
      </div>
    </div>
  );
}
