import type { ReactNode } from 'react';

/** A component in one of its states, under a label that says which. */
export function Specimen({
  label,
  isWide,
  children,
}: {
  label: string;
  isWide?: boolean;
  children: ReactNode;
}) {
  return (
    <figure className={isWide ? 'specimen wide' : 'specimen'}>
      <figcaption>{label}</figcaption>
      <div>{children}</div>
    </figure>
  );
}
