/*
 * Labelled inputs of one and of several lines that can show why their entry is refused. A
 * non-empty error marks the frame, sets aria-invalid and puts the reason below; an empty string
 * counts as no error. The generated id ties the input to that reason, so both must use the same
 * one.
 */
import type { LucideIcon } from 'lucide-react';
import { type ComponentPropsWithRef, type ReactNode, useId } from 'react';
import { classes } from '../classes';
import { EntryError } from './EntryError';
import { Key } from './Key';

interface FieldFrameProps {
  /** Read out, and shown by whoever places the field. */
  label: string;
  icon?: LucideIcon;
  keys?: string;
  /** Why the entry is refused. */
  error?: string;
  className?: string;
}

/**
 * The native className is taken out because the one given here goes to the surrounding label, not
 * to the input.
 */
type FieldProps = FieldFrameProps & Omit<ComponentPropsWithRef<'input'>, 'className'>;

/**
 * What remains in `input` is spread after the defaults, so a caller can replace them, such as type
 * "text" with "password".
 */
export function Field({ label, icon: Icon, keys, error, className, ...input }: FieldProps) {
  const errorId = useId();
  return (
    <Refusable error={error} errorId={errorId}>
      <label className={classes('field', error && 'bad', className)}>
        {Icon && <Icon aria-hidden className="dim" />}
        <input
          type="text"
          aria-label={label}
          aria-invalid={error ? true : undefined}
          aria-describedby={error ? errorId : undefined}
          {...input}
        />
        {keys && <Key of={keys} />}
      </label>
    </Refusable>
  );
}

type TextAreaProps = Omit<FieldFrameProps, 'icon' | 'keys'> &
  Omit<ComponentPropsWithRef<'textarea'>, 'className'>;

export function TextArea({ label, error, className, ...textarea }: TextAreaProps) {
  const errorId = useId();
  return (
    <Refusable error={error} errorId={errorId}>
      <label className={classes('field area', error && 'bad', className)}>
        <textarea
          aria-label={label}
          aria-invalid={error ? true : undefined}
          aria-describedby={error ? errorId : undefined}
          {...textarea}
        />
      </label>
    </Refusable>
  );
}

interface RefusableProps {
  error: string | undefined;
  errorId: string;
  children: ReactNode;
}

/**
 * The reason stands outside the label, as its sibling, so clicking it does not focus the input.
 */
function Refusable({ error, errorId, children }: RefusableProps) {
  return (
    <>
      {children}
      {error && <EntryError id={errorId}>{error}</EntryError>}
    </>
  );
}
