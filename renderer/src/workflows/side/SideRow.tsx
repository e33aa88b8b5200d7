/*
 * Lays out one labelled row of the side panel, marks it when its value is refused and puts the
 * reason below it.
 */
import type { ReactNode } from 'react';
import { EntryError } from '../../components/basics/EntryError';
import { Switch, type SwitchProps } from '../../components/basics/Switch';
import { classes } from '../../components/classes';

interface SideRowProps {
  label: string;
  /** Why it cannot be saved like this. */
  refusal?: string;
  children: ReactNode;
}

export function SideRow({ label, refusal, children }: SideRowProps) {
  return (
    <>
      <div className={classes('lp', refusal && 'refused')}>
        <span>{label}</span>
        {children}
      </div>
      {refusal && <EntryError>{refusal}</EntryError>}
    </>
  );
}

/**
 * The label is used twice: as the visible text of the row and, through the spread, as the label of
 * the switch itself.
 */
export const SwitchRow = (props: SwitchProps) => (
  <SideRow label={props.label}>
    <Switch {...props} />
  </SideRow>
);
