/*
 * Shows one agent for reading or editing and keeps changes as a draft until they are saved. The
 * saved agent comes in as a prop, the unsaved draft is JSON text under a key of its own, and what
 * is on the screen is the draft if it can be read, else the saved agent. Fields and the side panel
 * both report through `change`, which writes the draft; `saveIt` sends it. The same action objects
 * serve the buttons and the keyboard.
 */
import { Copy, PenLine, Trash2, Undo2 } from 'lucide-react';
import { useState } from 'react';
import type { AgentEntry } from '../../../shared/types/agentCatalogue';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { useActions } from '../actions/keyboard';
import { EntryError } from '../components/basics/EntryError';
import { EntryLine } from '../components/basics/EntryLine';
import { Field, TextArea } from '../components/basics/Field';
import { Markdown } from '../components/documents/Markdown';
import { UnsavedWork } from '../components/documents/UnsavedWork';
import { reasonOf } from '../data/answers';
import { settleDraft, useDraft } from '../data/useDraft';
import { attempt } from '../overlays/toastMessages';
import { AgentSide } from './AgentSide';
import { duplicate, save, takeBack } from './deeds';
import { type AgentDraft, changeInWords, draftFrom, isSame, storedDraft } from './draft';
import { nameOf } from './groups';

interface AgentEditorProps {
  agent: AgentEntry;
  project: { id: number; name: string };
}

/** One agent's instructions, and how it runs. Nothing holds before it is saved. */
export function AgentEditor({ agent, project }: AgentEditorProps) {
  // Project and agent are both in the key, since the same agent key can occur in several projects,
  // each with its own changes.
  const draftKey = `agent:${project.id}:${agent.agentKey}`;
  const [unsaved, write] = useDraft(draftKey);
  const [refusal, setRefusal] = useState<string>();
  const [isCopying, setCopying] = useState(false);
  // Needed beside the comparison of texts: right after Edit nothing differs yet, and the fields
  // must open all the same.
  const [isWriting, setWriting] = useState(false);
  // Brought into the shape of a draft, so that isSame compares like with like and leaves out the
  // other fields of the entry.
  const saved = draftFrom(agent);
  const draft = storedDraft(unsaved) ?? saved;
  const isChanged = !isSame(draft, saved);
  // A choice beside the text leaves the text as it is read.
  const isEditing =
    isWriting || draft.systemPrompt !== saved.systemPrompt || draft.description !== saved.description;
  const change = (part: Partial<AgentDraft>) => {
    // Spreading over the draft keeps the order of its keys. isSame compares JSON text, so another
    // order would count as a change.
    const next = { ...draft, ...part };
    setRefusal(undefined);
    // A change that leads back to the saved agent stores no copy: type a letter, delete it, and
    // nothing is left unsaved.
    write(isSame(next, saved) ? '' : JSON.stringify(next));
  };
  const saveIt = async () => {
    try {
      // The entry that save answers with is not used here. The new state has to arrive through the
      // `agent` prop, which the list of agents feeds.
      await save(project.id, agent, draft);
      // `unsaved` is the text from the render in which the save began, the one `draft` was read
      // from, and not what may have been typed while the request was under way.
      settleDraft(draftKey, unsaved);
      setWriting(false);
    } catch (error) {
      // The draft and the open fields stay as they are, so nothing written is lost when a save
      // fails.
      setRefusal(reasonOf(error));
    }
  };

  const edit: Action = {
    id: 'agents.edit',
    label: 'Edit',
    icon: PenLine,
    keys: 'enter',
    run: () => setWriting(true),
  };
  const copy: Action = {
    id: 'agents.duplicate',
    label: 'Duplicate',
    icon: Copy,
    run: () => setCopying(true),
  };
  const back: Action = {
    id: 'agents.takeBack',
    label: agent.isCustom ? 'Delete' : 'Reset to built-in',
    icon: agent.isCustom ? Trash2 : Undo2,
    // For an agent of the person's own this deletes it, for a shipped one it drops the changes;
    // takeBack decides by the same isCustom as the label and the icon.
    run: () => attempt(() => takeBack(project.id, agent)),
  };
  const saving: Action = { id: 'agents.save', label: 'Save', keys: 'mod+s', run: () => void saveIt() };
  // A shipped agent that nobody has changed has nothing to take back.
  const isOwn = agent.isCustom || agent.isOverridden;
  // Only what can be done now is registered. Edit drops out while the fields are open, and with it
  // its Enter key; Save is there only while something differs.
  useActions([...(isEditing ? [] : [edit]), copy, ...(isOwn ? [back] : []), ...(isChanged ? [saving] : [])]);

  return (
    <>
      <div className="agent-sheet">
        <div className="text">
          <div className="row-x">
            <h2 className="title grow">{nameOf(agent)}</h2>
            <ActionButton action={copy} look="bare" isSmall />
            {isOwn && <ActionButton action={back} look="bare" isSmall />}
            {!isEditing && <ActionButton action={edit} isSmall />}
          </div>
          {isCopying && (
            <EntryLine
              label="Name of the copy"
              draftKey={`copy:${agent.agentKey}`}
              hasFocus
              onAdd={(name) => duplicate(project.id, agent.agentKey, name)}
              onClose={() => setCopying(false)}
            />
          )}
          {isEditing ? (
            <>
              <Field
                label="What it is there for"
                value={draft.description}
                onChange={({ currentTarget }) => change({ description: currentTarget.value })}
              />
              <TextArea
                autoFocus={isWriting}
                label="Instructions"
                value={draft.systemPrompt}
                onChange={({ currentTarget }) => change({ systemPrompt: currentTarget.value })}
              />
            </>
          ) : (
            <>
              <p className="mid">{draft.description}</p>
              <div className="doc">
                <Markdown text={draft.systemPrompt} />
              </div>
            </>
          )}
          {refusal && <EntryError>{refusal}</EntryError>}
        </div>
        <AgentSide draft={draft} usage={agent.usage} onChange={change} />
      </div>
      {isChanged && (
        <UnsavedWork
          what={changeInWords(saved, draft)}
          onSave={() => void saveIt()}
          onDiscard={() => {
            // Both steps are needed: without the first the draft would still be shown, without the
            // second the fields would stay open after Edit.
            write('');
            setWriting(false);
          }}
        >
          Only {project.name} gets it, from its next run on.
        </UnsavedWork>
      )}
    </>
  );
}
