import { ToggleGroup } from 'radix-ui';
import type { ReactNode } from 'react';
import { classes } from '../classes';

interface SegmentsProps<Id extends string> {
  label: string;
  options: readonly { id: Id; label: ReactNode }[];
  /** Null while nothing is chosen. */
  value: Id | null;
  onChange: (id: Id) => void;
  className?: string;
}

/** A few ways to have something, side by side; at most one holds. */
export function Segments<Id extends string>({
  label,
  options,
  value,
  onChange,
  className,
}: SegmentsProps<Id>) {
  return (
    <ToggleGroup.Root
      type="single"
      aria-label={label}
      className={classes('seg', className)}
      value={value ?? ''}
      onValueChange={(id) => id && onChange(id as Id)}
    >
      {options.map((option) => (
        <ToggleGroup.Item
          key={option.id}
          value={option.id}
          className={option.id === value ? 'on' : undefined}
          onKeyDown={({ key, currentTarget }) => {
            // As on a radio button of the browser: what is chosen already leaves Enter to the form.
            if (key === 'Enter' && option.id === value) currentTarget.form?.requestSubmit();
          }}
        >
          {option.label}
        </ToggleGroup.Item>
      ))}
    </ToggleGroup.Root>
  );
}
