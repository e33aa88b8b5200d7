import { type ReactNode, useId } from 'react';

/** A group of the rail under its name and count. */
export function RailGroup({ name, count, children }: { name: string; count: number; children: ReactNode }) {
  const headingId = useId();
  return (
    <section aria-labelledby={headingId}>
      <h2 className="group" id={headingId}>
        {name} <span className="n">{count}</span>
      </h2>
      {children}
    </section>
  );
}
