import { Eye, MousePointer2 } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useRef } from 'react';
import { classes } from '../classes';
import { Mark } from './Mark';

export interface Tab {
  id: string;
  name: string;
  /** Line counts, or a word more. */
  note?: ReactNode;
  /** Shown beside the open tab. */
  isBeside?: boolean;
  /** Something new came in while another tab was open. */
  isUnseen?: boolean;
  isLoading?: boolean;
  /** What agents may do with the page in this tab. */
  agentMay?: 'watch' | 'drive';
}

interface TabsProps {
  label: string;
  tabs: readonly Tab[];
  openId: string;
  onOpen: (id: string) => void;
  /** Opens further ones. */
  adder?: ReactNode;
  children?: ReactNode;
}

/** Index tabs; the open one is part of its sheet. */
export function Tabs({ label, tabs, openId, onOpen, adder, children }: TabsProps) {
  const strip = useRef<HTMLDivElement>(null);

  const moveWithArrows = ({ key }: KeyboardEvent) => {
    const step = { ArrowRight: 1, ArrowLeft: -1 }[key];
    if (!step) return;
    const index = tabs.findIndex(({ id }) => id === openId) + step;
    const next = tabs.at(index % tabs.length);
    if (!next) return;
    onOpen(next.id);
    strip.current?.querySelector<HTMLElement>(`[data-tab="${CSS.escape(next.id)}"]`)?.focus();
  };

  return (
    <div className="tabs">
      <div role="tablist" aria-label={label} ref={strip} onKeyDown={moveWithArrows}>
        {tabs.map((tab) => (
          <TabButton key={tab.id} tab={tab} isOpen={tab.id === openId} onOpen={onOpen} />
        ))}
      </div>
      {adder}
      <span className="grow" />
      {children}
    </div>
  );
}

const AGENT_RIGHTS = {
  watch: { Icon: Eye, label: 'Agents may watch' },
  drive: { Icon: MousePointer2, label: 'Agents may act' },
} as const;

interface TabButtonProps {
  tab: Tab;
  isOpen: boolean;
  onOpen: (id: string) => void;
}

function TabButton({ tab, isOpen, onOpen }: TabButtonProps) {
  const rights = tab.agentMay && AGENT_RIGHTS[tab.agentMay];
  return (
    <button
      type="button"
      role="tab"
      data-tab={tab.id}
      aria-selected={isOpen}
      tabIndex={isOpen ? 0 : -1}
      className={classes('tab', isOpen && 'on', tab.isBeside && 'beside')}
      onClick={() => onOpen(tab.id)}
    >
      {tab.isLoading && <Mark kind="run" label="Loading" />}
      {rights && <rights.Icon role="img" aria-label={rights.label} />}
      {tab.name}
      {tab.note && <small>{tab.note}</small>}
      {tab.isUnseen && !isOpen && <Mark kind="new" label="Something new" />}
    </button>
  );
}
