import type { ReactNode } from 'react';

/** Stands for the lines of a group that are not shown. */
export function RailMore({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <button type="button" className="item more" onClick={onClick}>
      <span className="about">{children}</span>
    </button>
  );
}
