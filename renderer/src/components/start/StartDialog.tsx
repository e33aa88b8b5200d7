import { ChevronDown } from 'lucide-react';
import { type ClipboardEvent, type KeyboardEvent, type ReactNode, type Ref, useState } from 'react';
import type { Action } from '../../actions/action';
import { ChoiceList, type ChoiceListProps } from '../../overlays/ChoiceMenu';
import { Dialog } from '../../overlays/Dialog';
import { Button } from '../basics/Button';
import { EntryError } from '../basics/EntryError';
import { continueText } from '../focus';

interface StartDialogProps {
  isOpen: boolean;
  onClose: () => void;
  draft: string;
  onWrite: (draft: string) => void;
  /** Agent, model, effort, permission, place. */
  options: ReactNode;
  /** What goes with the text, and may go alone. */
  files?: ReactNode;
  hasFiles?: boolean;
  onPaste?: (event: ClipboardEvent) => void;
  textRef?: Ref<HTMLTextAreaElement>;
  /** Takes keys before the field does, for a list that is open below it. True when it used one. */
  takesKey?: (event: KeyboardEvent) => boolean;
  /** Escape closes that one first. */
  hasOpenList?: boolean;
  /** Why it did not start the last time. */
  refusal?: ReactNode;
  /** What else can be made of the text. */
  others?: readonly Action[];
  disabledBecause?: string;
  onStart: () => void;
  /** Starts without leaving the open screen. */
  onStartAndStay: () => void;
}

/** The start field, opened. The draft stays when the dialog closes. */
export function StartDialog(props: StartDialogProps) {
  const { isOpen, onClose, draft, onWrite, options, others = [], onStart, onStartAndStay } = props;
  const disabledBecause =
    props.disabledBecause ?? (draft.trim() || props.hasFiles ? undefined : 'Say what should be done.');
  const [isRefused, setRefused] = useState(false);
  const close = () => {
    setRefused(false);
    onClose();
  };
  const startOnEnter = (event: KeyboardEvent) => {
    if (props.takesKey?.(event) || event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing)
      return;
    event.preventDefault();
    if (disabledBecause) return setRefused(true);
    if (event.metaKey || event.ctrlKey) onStartAndStay();
    else onStart();
  };
  const refusal = props.refusal || (isRefused && <EntryError>{disabledBecause}</EntryError>);
  return (
    <Dialog label="Start something new" className="starting" isOpen={isOpen} onClose={close}>
      <textarea
        ref={props.textRef}
        className="write"
        aria-label="What should be done?"
        placeholder="What should be done?"
        data-keeps-escape={props.hasOpenList || undefined}
        value={draft}
        onFocus={continueText}
        onChange={({ currentTarget }) => onWrite(currentTarget.value)}
        onKeyDown={startOnEnter}
        onPaste={props.onPaste}
      />
      {props.files && <div className="start-files">{props.files}</div>}
      {refusal && <div className="start-files">{refusal}</div>}
      <div className="opts">{options}</div>
      <div className="dialog-foot">
        {others.map(({ id, label, icon, disabledBecause: reason, run }) => (
          <Button key={id} look="bare" isSmall icon={icon} disabledBecause={reason?.()} onClick={() => run()}>
            {label}
          </Button>
        ))}
        <span className="grow" />
        <Button keys="mod+enter" disabledBecause={disabledBecause} onClick={onStartAndStay}>
          Start and stay here
        </Button>
        <Button look="main" keys="enter" disabledBecause={disabledBecause} onClick={onStart}>
          Start
        </Button>
      </div>
    </Dialog>
  );
}

/** One of the settings below the text, with its name above what is chosen. */
export function StartOption<Id extends string>(choice: ChoiceListProps<Id>) {
  const chosen = choice.choices.find(({ id }) => id === choice.value);
  return (
    <ChoiceList {...choice}>
      <button type="button" className="opt">
        <span>{choice.label}</span>
        <b>{chosen?.label ?? choice.value}</b>
        <ChevronDown aria-hidden className="dim" />
      </button>
    </ChoiceList>
  );
}
