import { Search } from 'lucide-react';
import { type KeyboardEvent, useRef } from 'react';
import { useActions } from '../actions/keyboard';
import { Field } from '../components/basics/Field';

interface FilterFieldProps {
  label: string;
  words: string;
  onChange: (words: string) => void;
  /** The first of what is left was wanted. */
  onEnter: () => void;
}

/** Above a list of files. Its key leads into it; Enter and Escape lead back to the list and its keys. */
export function FilterField({ label, words, onChange, onEnter }: FilterFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  useActions([{ id: 'review.filter', label, keys: 'f', run: () => field.current?.focus() }]);
  const leaveWithKeys = ({ key, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
    if (key !== 'Enter' && key !== 'Escape') return;
    if (key === 'Enter') onEnter();
    else onChange('');
    currentTarget.blur();
  };
  return (
    <Field
      ref={field}
      label={label}
      placeholder={label}
      icon={Search}
      keys="f"
      value={words}
      onChange={({ currentTarget }) => onChange(currentTarget.value)}
      onKeyDown={leaveWithKeys}
    />
  );
}
