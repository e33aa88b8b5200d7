import type { ReactNode } from 'react';
import { classes } from '../classes';

interface ChoiceProps {
  children: ReactNode;
  isPicked: boolean;
  onChange: (isPicked: boolean) => void;
  /** One of several (a circle), or any of several (a box). */
  kind?: 'box' | 'radio';
  /** Radios of one group share their name. */
  name?: string;
  isDisabled?: boolean;
}

export function Choice({ children, isPicked, onChange, kind = 'box', name, isDisabled }: ChoiceProps) {
  return (
    <label className={classes('row-x choice', isDisabled && 'dim')}>
      <input
        type={kind === 'box' ? 'checkbox' : 'radio'}
        className={kind}
        name={name}
        checked={isPicked}
        disabled={isDisabled}
        onChange={({ currentTarget }) => onChange(currentTarget.checked)}
      />
      {children}
    </label>
  );
}
