import { type ReactNode, useContext, useState } from 'react';
import type { Action } from '../actions/action';
import { useActions } from '../actions/keyboard';
import { closeTab, type Tab, Tabs } from '../components/basics/Tabs';
import { PaceContext } from '../data/store';
import { ActionMenu } from '../overlays/ActionMenu';

/** A tab, and what lies below it. */
export interface SheetTab extends Tab {
  /** What can be done with it. Stands in the strip while the tab is open, and in the palette. */
  menu?: readonly Action[];
  /** Stands before all others, and is open until the person opens another one. */
  isFirst?: boolean;
  /** A component that draws a `Sheet`. It is mounted once the tab is opened. */
  sheet: ReactNode;
  /** Stands in place of what the view shows beside its sheet. */
  aside?: ReactNode;
  /** Of the first tab: the conversation that stands beside every tab in place of the view's own. */
  chat?: ReactNode;
}

interface TabbedSheetsProps {
  label: string;
  tabs: readonly SheetTab[];
  /** While some are still being read, the strip stays empty: the later ones would push the others aside. */
  areMoreToCome?: boolean;
  open: SheetTab | undefined;
  onOpen: (id: string) => void;
  /** Opens further tabs. */
  adder?: ReactNode;
  /** Shown while no tab is open. */
  children?: ReactNode;
}

/** The tabs of a view, and the sheet of the open one. */
export function TabbedSheets(props: TabbedSheetsProps) {
  const { label, tabs, areMoreToCome, open, onOpen, adder, children } = props;
  const strip = { tabs: areMoreToCome ? [] : tabs, openId: open?.id ?? '', onOpen };
  const menu = open?.menu ?? [];
  const moves = tabs
    .filter((tab) => tab !== open)
    .map(({ id, name }) => ({ id: `tabs.open.${id}`, label: `Go to ${name}`, run: () => onOpen(id) }));
  const close = open?.close && {
    id: 'tabs.close',
    label: `Close “${open.name}”`,
    run: () => closeTab(open, strip),
  };
  useActions([...moves, ...menu, ...(close ? [close] : [])]);
  return (
    <>
      <Tabs label={label} adder={!areMoreToCome && adder} {...strip}>
        {menu.length > 0 && <ActionMenu label={`More about “${open?.name}”`} actions={menu} />}
      </Tabs>
      {open ? <KeptSheets tabs={tabs} openId={open.id} /> : children}
    </>
  );
}

/** Tabs that were open once keep their scroll places and terminals. */
function KeptSheets({ tabs, openId }: { tabs: readonly SheetTab[]; openId: string }) {
  const pace = useContext(PaceContext);
  const [visited, setVisited] = useState<ReadonlySet<string>>(new Set([openId]));
  if (!visited.has(openId)) setVisited(new Set(visited).add(openId));
  return tabs
    .filter(({ id }) => visited.has(id))
    .map(({ id, name, sheet }) => (
      <PaceContext key={id} value={id === openId ? pace : 'slow'}>
        <div className="screen" role="tabpanel" aria-label={name} hidden={id !== openId}>
          {sheet}
        </div>
      </PaceContext>
    ));
}
