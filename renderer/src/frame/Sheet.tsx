import { type ReactNode, useContext } from 'react';
import { Strip } from '../components/states/Strip';
import { FeaturesContext } from './FeaturesContext';
import { useIsOnline } from './network';
import { SheetBoundary } from './SheetBoundary';

interface SheetProps {
  /** The screen's name and what can be done with it; see `SheetHead`. */
  head?: ReactNode;
  children: ReactNode;
  /** The screen's own question or unsaved work. */
  foot?: ReactNode;
}

/** The sheet of a screen, below its tabs if it has any. */
export function Sheet({ head, children, foot }: SheetProps) {
  return (
    <div className="sheet">
      <OfflineStrip />
      <Warnings />
      <SheetBoundary>
        {head}
        {children}
        {foot}
      </SheetBoundary>
    </div>
  );
}

/** Features stay the same, and so do their places. */
function Warnings() {
  return useContext(FeaturesContext).map(({ Warning }, place) => Warning && <Warning key={place} />);
}

function OfflineStrip() {
  if (useIsOnline()) return null;
  return (
    <Strip mark="pause">
      <b>No network.</b> Agents that need it wait and go on by themselves; git, terminals and your notes work.
    </Strip>
  );
}

interface SheetHeadProps {
  title: string;
  /** Leads to where the screen belongs. */
  back?: ReactNode;
  /** Beside the title: a branch, a state. */
  facts?: ReactNode;
  /** At the right. */
  children?: ReactNode;
}

export function SheetHead({ title, back, facts, children }: SheetHeadProps) {
  return (
    <header className="sheet-head">
      {back}
      <h1 className="title cut">{title}</h1>
      {facts}
      <span className="grow" />
      {children}
    </header>
  );
}
