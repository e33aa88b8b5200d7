import type { CSSProperties } from 'react';

/** How much of a limit is used: "Claude 62% of 5 h". */
export function Meter({ name, percent, of }: { name: string; percent: number; of: string }) {
  return (
    <span className="meter">
      {name} {percent}% of {of}
      <i style={{ '--v': `${percent}%` } as CSSProperties} />
    </span>
  );
}
