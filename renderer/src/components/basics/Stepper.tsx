/*
 * Shows a number between two buttons that ask for one less or one more. The number belongs to the
 * caller: a click only reports the wished value through `onChange`, and the display moves once a
 * new `value` comes in.
 */
import { Minus, Plus } from 'lucide-react';

interface StepperProps {
  /** What is counted. */
  label: string;
  value: number;
  /**
   * Both bounds are inclusive: with `least` at 1, the minus button leads from 2 to 1 and is
   * disabled there.
   */
  least: number;
  most: number;
  /** "2 times" */
  inWords: (value: number) => string;
  onChange: (value: number) => void;
}

/** A small number, one up or down at a time. */
export function Stepper({ label, value, least, most, inWords, onChange }: StepperProps) {
  return (
    <span className="seg num" role="group" aria-label={label}>
      <button
        type="button"
        aria-label={`${label}: less`}
        disabled={value <= least}
        onClick={() => onChange(value - 1)}
      >
        <Minus aria-hidden />
      </button>
      <output>{inWords(value)}</output>
      <button
        type="button"
        aria-label={`${label}: more`}
        disabled={value >= most}
        onClick={() => onChange(value + 1)}
      >
        <Plus aria-hidden />
      </button>
    </span>
  );
}
