import type { ReactNode } from 'react';
import './terminals.css';

/** Heads the sheet of a terminal or a log: what it is, where it works, what can be done with it. */
export function ToolHead({
  title,
  about,
  children,
}: {
  title: string;
  about?: ReactNode;
  children?: ReactNode;
}) {
  return (
    <header className="tool-head">
      <h1>{title}</h1>
      <span className="dim cut grow">{about}</span>
      {children}
    </header>
  );
}
