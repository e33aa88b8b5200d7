import type { ReactNode } from 'react';

interface QuietProps {
  title: string;
  /** One sentence, then perhaps what one can do about it. */
  about?: ReactNode;
  children?: ReactNode;
}

/** A screen without content: says so, and how it gets some. */
export function Quiet({ title, about, children }: QuietProps) {
  return (
    <div className="quiet">
      <h2>{title}</h2>
      {about && <p>{about}</p>}
      {children && <div className="row-x">{children}</div>}
    </div>
  );
}
