/*
 * Draws one line of a diff as four cells: old number, new number, sign and text.
 */
import { memo, type ReactNode } from 'react';
import { classes } from '../classes';

interface DiffLineProps {
  kind: 'same' | 'added' | 'removed';
  /**
   * A missing number leaves its cell empty but in place, so the cells after it keep their
   * position.
   */
  oldNumber?: number;
  newNumber?: number;
  /** The coloured text; changed words stand in `<mark>`. */
  children: ReactNode;
}

const LOOKS = { same: undefined, added: 'add', removed: 'del' } as const;
const SIGNS = { same: '', added: '+', removed: '−' } as const;

/**
 * `memo` compares props shallowly: a line is spared only while `children` is the same string or
 * the same element object.
 */
export const DiffLine = memo(function DiffLine({ kind, oldNumber, newNumber, children }: DiffLineProps) {
  return (
    <div className={classes('ln', LOOKS[kind])}>
      <i>{oldNumber}</i>
      <i>{newNumber}</i>
      <s>{SIGNS[kind]}</s>
      <span>{children}</span>
    </div>
  );
});
