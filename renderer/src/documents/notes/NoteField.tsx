import type { KeyboardEvent } from 'react';
import { Button } from '../../components/basics/Button';
import { TextArea } from '../../components/basics/Field';
import { continueText, useFocusBack } from '../../components/focus';

interface NoteFieldProps {
  /** The words it is about. */
  about: string;
  text: string;
  onChange: (text: string) => void;
  /** Without words, there is no note. */
  onFinish: () => void;
}

export function NoteField({ about, text, onChange, onFinish }: NoteFieldProps) {
  useFocusBack();
  const finishWithKeys = (event: KeyboardEvent) => {
    const isEnter = event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing;
    if (!isEnter && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    onFinish();
  };
  return (
    <div className="mnote-field" data-keeps-escape>
      <TextArea
        autoFocus
        label={`Note on “${about}”`}
        placeholder="What should change here?"
        rows={3}
        value={text}
        onFocus={continueText}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
        onKeyDown={finishWithKeys}
      />
      <Button isSmall keys="enter" onClick={onFinish}>
        Keep
      </Button>
    </div>
  );
}
