import { Eye, MousePointer2, X } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { classes } from '../classes';
import { successor } from '../lists/successor';
import { Button } from './Button';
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
  /** Takes it away. Tabs without it stay. */
  close?: () => unknown;
}

interface TabStrip {
  tabs: readonly Tab[];
  openId: string;
  onOpen: (id: string) => void;
}

interface TabsProps extends TabStrip {
  label: string;
  /** Opens further ones. */
  adder?: ReactNode;
  children?: ReactNode;
}

/** In place of the open one its neighbour opens. Answers which one is open now. */
export function closeTab({ id, close }: Tab, { tabs, openId, onOpen }: TabStrip): string {
  const ids = tabs.map((tab) => tab.id);
  const next = successor(
    ids,
    openId,
    ids.filter((other) => other !== id),
  );
  if (next !== undefined && next !== openId) onOpen(next);
  void close?.();
  return next ?? openId;
}

/** Index tabs; the open one is part of its sheet. */
export function Tabs({ label, adder, children, ...tabStrip }: TabsProps) {
  const { tabs, openId, onOpen } = tabStrip;
  const strip = useRef<HTMLDivElement>(null);
  const open = tabs.find(({ id }) => id === openId);

  useEffect(() => {
    strip.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'nearest' });
  }, [openId, tabs.length]);

  const focus = (id: string) =>
    strip.current?.querySelector<HTMLElement>(`[data-tab="${CSS.escape(id)}"]`)?.focus();
  const close = (tab: Tab) => focus(closeTab(tab, tabStrip));

  const moveWithKeys = (event: KeyboardEvent) => {
    const { key } = event;
    if (key === 'Delete' && open?.close) close(open);
    const step = { ArrowRight: 1, ArrowLeft: -1 }[key];
    if (!step) return;
    event.preventDefault(); // or the strip would scroll besides
    const index = tabs.findIndex(({ id }) => id === openId) + step;
    const next = tabs.at(index % tabs.length);
    if (!next) return;
    onOpen(next.id);
    focus(next.id);
  };

  return (
    <div className="tabs">
      <div
        role="tablist"
        aria-label={label}
        ref={strip}
        onKeyDown={moveWithKeys}
        onWheel={({ deltaY }) => strip.current?.scrollBy({ left: deltaY })}
      >
        {tabs.map((tab) => (
          <TabButton key={tab.id} tab={tab} isOpen={tab.id === openId} onOpen={onOpen} onClose={close} />
        ))}
      </div>
      {adder}
      <span className="grow" />
      {children}
      {open?.close && (
        <Button
          look="bare"
          isSmall
          icon={X}
          aria-label={`Close “${open.name}”`}
          title={`Close “${open.name}”`}
          onClick={() => close(open)}
        />
      )}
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
  onClose: (tab: Tab) => void;
}

const MIDDLE_BUTTON = 1;

function TabButton({ tab, isOpen, onOpen, onClose }: TabButtonProps) {
  const rights = tab.agentMay && AGENT_RIGHTS[tab.agentMay];
  return (
    <button
      type="button"
      role="tab"
      data-tab={tab.id}
      aria-selected={isOpen}
      tabIndex={isOpen ? 0 : -1}
      className={classes('tab', isOpen && 'on', tab.isBeside && 'beside')}
      // Whoever writes on the open sheet goes on there.
      onMouseDown={isOpen ? (event) => event.preventDefault() : undefined}
      onClick={() => onOpen(tab.id)}
      onAuxClick={({ button }) => button === MIDDLE_BUTTON && tab.close && onClose(tab)}
    >
      {tab.isLoading && <Mark kind="run" label="Loading" />}
      {rights && <rights.Icon role="img" aria-label={rights.label} />}
      <span className="cut" title={tab.name}>
        {tab.name}
      </span>
      {tab.note && <small>{tab.note}</small>}
      {tab.isUnseen && !isOpen && <Mark kind="new" label="Something new" />}
    </button>
  );
}
