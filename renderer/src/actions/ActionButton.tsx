/*
 * Draws an action as a button: the reason against it is asked at each render, and `run` is wrapped
 * so that it gets no click event.
 */
import { Button, type ButtonProps } from '../components/basics/Button';
import type { Action } from './action';

type ActionButtonProps = { action: Action } & Pick<ButtonProps, 'look' | 'isSmall' | 'className'>;

export function ActionButton({ action, ...look }: ActionButtonProps) {
  const { label, icon, keys, disabledBecause, run } = action;
  return (
    <Button {...look} icon={icon} keys={keys} disabledBecause={disabledBecause?.()} onClick={() => run()}>
      {label}
    </Button>
  );
}
