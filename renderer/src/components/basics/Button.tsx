import type { LucideIcon } from 'lucide-react';
import { type ComponentPropsWithRef, type MouseEvent, useRef } from 'react';
import { showToast } from '../../overlays/toastMessages';
import { classes } from '../classes';
import { Key } from './Key';

export interface ButtonProps extends Omit<ComponentPropsWithRef<'button'>, 'disabled' | 'onClick'> {
  /** 'main' for the one thing to do here, 'bare' for what stands beside it. */
  look?: 'main' | 'bare';
  isSmall?: boolean;
  icon?: LucideIcon;
  keys?: string;
  /** It stays in reach of the keyboard, so that everybody can learn the reason. */
  disabledBecause?: string;
  /** Until what it answers has settled, further clicks do nothing. */
  onClick?: (event: MouseEvent<HTMLButtonElement>) => unknown;
}

export function Button({
  look,
  isSmall,
  icon: Icon,
  keys,
  disabledBecause,
  children,
  className,
  onClick,
  ...rest
}: ButtonProps) {
  const isDisabled = disabledBecause !== undefined;
  const refuse = (event: MouseEvent) => {
    event.preventDefault();
    const isSecondOfTwo = event.detail > 1; // the first has begun what now stands in the way
    if (disabledBecause && !isSecondOfTwo) showToast({ text: disabledBecause });
  };
  const isUnderWay = useRef(false);
  const press = async (event: MouseEvent<HTMLButtonElement>) => {
    if (isUnderWay.current) return event.preventDefault();
    const work = onClick?.(event);
    if (!(work instanceof Promise)) return;
    isUnderWay.current = true;
    try {
      await work;
    } finally {
      isUnderWay.current = false;
    }
  };
  return (
    <button
      type="button"
      title={disabledBecause}
      {...rest}
      className={classes('btn', look, isSmall && 'sm', !children && !keys && 'icon', className)}
      aria-disabled={isDisabled || undefined}
      onClick={isDisabled ? refuse : press}
    >
      {Icon && <Icon aria-hidden />}
      {children}
      {keys && <Key of={keys} />}
    </button>
  );
}
