import { Paperclip, Square } from 'lucide-react';
import type { ClipboardEvent, KeyboardEvent, ReactNode, Ref } from 'react';
import { Button } from '../basics/Button';
import { continueText } from '../focus';

interface ComposerProps {
  /** "Message Claude, @ for a file, / for a command" */
  placeholder: string;
  draft: string;
  /** Something goes with the text, and may go alone. */
  hasFiles?: boolean;
  onWrite: (draft: string) => void;
  /** The agent is at work: a message waits for the turn to end. */
  isWorking?: boolean;
  /** Why nobody would read it, for instance because the agent is switched off. */
  offBecause?: string;
  onSend: () => void;
  onInterruptAndSend?: () => void;
  onStop?: () => void;
  onAttach?: () => void;
  /** With nothing typed, the arrow up takes back the last queued message. */
  onEditQueued?: () => void;
  /** Agent, effort, permission. */
  choices?: ReactNode;
  meter?: ReactNode;
  textRef?: Ref<HTMLTextAreaElement>;
  /** Takes keys before the composer does, for a list that is open above it. True when it used one. */
  takesKey?: (event: KeyboardEvent) => boolean;
  onPaste?: (event: ClipboardEvent) => void;
}

export function Composer(props: ComposerProps) {
  const { placeholder, draft, onWrite, isWorking, offBecause, onAttach, choices, meter, textRef } = props;
  const isEmpty = !draft && !props.hasFiles;
  return (
    <div className="composer-in">
      <textarea
        ref={textRef}
        className="txt"
        data-leaves-enter={isEmpty || undefined}
        rows={1}
        aria-label={placeholder}
        placeholder={offBecause ?? placeholder}
        disabled={offBecause !== undefined}
        value={draft}
        onFocus={continueText}
        onChange={({ currentTarget }) => onWrite(currentTarget.value)}
        onKeyDown={(event) => !props.takesKey?.(event) && sendOrEdit(event, props)}
        onPaste={props.onPaste}
      />
      <div className="bar">
        {choices}
        <span className="grow" />
        {(isEmpty || !isWorking) && meter /* else its place is taken by what can become of the message */}
        {onAttach && (
          <Button
            look="bare"
            isSmall
            icon={Paperclip}
            aria-label="Attach"
            disabledBecause={offBecause}
            onClick={onAttach}
          />
        )}
        {isWorking && isEmpty ? <StopButton {...props} /> : <SendButtons {...props} />}
      </div>
    </div>
  );
}

function StopButton({ onStop }: ComposerProps) {
  return (
    <Button isSmall icon={Square} onClick={onStop}>
      Stop
    </Button>
  );
}

function SendButtons({ draft, hasFiles, isWorking, offBecause, onSend, onInterruptAndSend }: ComposerProps) {
  const disabledBecause = offBecause ?? (draft.trim() || hasFiles ? undefined : 'Write something first.');
  return (
    <>
      {isWorking && onInterruptAndSend && (
        <Button look="bare" isSmall keys="mod+shift+enter" onClick={onInterruptAndSend}>
          Send now
        </Button>
      )}
      <Button look="main" isSmall keys="enter" disabledBecause={disabledBecause} onClick={onSend}>
        {isWorking ? 'Queue' : 'Send'}
      </Button>
    </>
  );
}

function sendOrEdit(
  event: KeyboardEvent,
  { draft, hasFiles, onSend, onInterruptAndSend, onEditQueued }: ComposerProps,
) {
  const isCommand = event.metaKey || event.ctrlKey;
  // Enter also accepts a word that an input method offers.
  if (event.key === 'Enter' && !event.nativeEvent.isComposing && (isCommand || !event.shiftKey)) {
    event.preventDefault();
    if (!draft.trim() && !hasFiles) return;
    if (isCommand && event.shiftKey) onInterruptAndSend?.();
    else onSend();
  }
  if (event.key === 'ArrowUp' && !draft && onEditQueued) {
    event.preventDefault();
    onEditQueued();
  }
}
