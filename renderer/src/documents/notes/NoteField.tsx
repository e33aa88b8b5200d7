import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { Button } from '../../components/basics/Button';
import { TextArea } from '../../components/basics/Field';
import { continueText, useFocusBack } from '../../components/focus';

interface NoteFieldProps {
  /** The words it is about. */
  about: string;
  text: string;
  onChange?: (text: string) => void;
  /** Also when the person goes on to something else meanwhile. Without words, there is no note. */
  onFinish: (text: string) => void;
}

export function NoteField({ about, text: before, onChange, onFinish }: NoteFieldProps) {
  const [text, setText] = useState(before);
  useFocusBack();
  const [begunWith] = useState(before);
  const leave = useRef<() => void>(undefined);
  useEffect(() => {
    leave.current = text === begunWith ? undefined : () => onFinish(text);
  });
  useEffect(() => () => leave.current?.(), []);
  const finish = () => {
    leave.current = undefined;
    onFinish(text);
  };
  const finishWithKeys = (event: KeyboardEvent) => {
    const isEnter = event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing;
    if (!isEnter && event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    finish();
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
        onChange={({ currentTarget }) => {
          setText(currentTarget.value);
          onChange?.(currentTarget.value);
        }}
        onKeyDown={finishWithKeys}
      />
      <Button isSmall keys="enter" onClick={finish}>
        Keep
      </Button>
    </div>
  );
}
