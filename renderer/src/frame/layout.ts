/** The window, as wide as matters here. layoutState.ts has the pixels. */
export type WindowWidth = 'narrow' | 'medium' | 'wide' | 'widest';

export interface Wishes {
  isRailOpen: boolean;
  /** Where there is room for it beside the sheet. */
  isAsideOpen: boolean;
  /** Where there is none. */
  isAsideOverSheet: boolean;
  isChatOpen: boolean;
}

export interface Arrangement {
  rail: boolean;
  aside: 'column' | 'over' | undefined;
  /** A sheet of its own, or a narrow pane in place of the aside. */
  chat: 'sheet' | 'pane' | undefined;
}

export function arrange(
  width: WindowWidth,
  wishes: Wishes,
  screen: { hasAside: boolean; hasChat: boolean },
): Arrangement {
  const isWide = width === 'wide' || width === 'widest';
  const chat = wishes.isChatOpen && screen.hasChat ? (isWide ? 'sheet' : 'pane') : undefined;
  return {
    rail: wishes.isRailOpen,
    chat,
    aside: screen.hasAside ? asideFor(width, wishes, chat) : undefined,
  };
}

function asideFor(width: WindowWidth, wishes: Wishes, chat: Arrangement['chat']): Arrangement['aside'] {
  if (!hasRoomForAside(width, chat)) return wishes.isAsideOverSheet ? 'over' : undefined;
  return wishes.isAsideOpen ? 'column' : undefined;
}

function hasRoomForAside(width: WindowWidth, chat: Arrangement['chat']): boolean {
  return chat ? width === 'widest' : width !== 'narrow';
}

/** Opens or closes the aside, in the column it has or over the sheet. */
export function toggleAside(width: WindowWidth, wishes: Wishes, chat: Arrangement['chat']): Wishes {
  return hasRoomForAside(width, chat)
    ? { ...wishes, isAsideOpen: !wishes.isAsideOpen }
    : { ...wishes, isAsideOverSheet: !wishes.isAsideOverSheet };
}

/** The columns of the frame's grid, from left to right. */
export function columnsOf({ rail, aside, chat }: Arrangement): string {
  return [
    rail && 'var(--rail-w)',
    'minmax(0, 1fr)',
    chat === 'sheet' && 'minmax(0, var(--second-w))',
    chat === 'pane' && 'var(--pane-w)',
    aside === 'column' && 'var(--aside-w)',
  ]
    .filter(Boolean)
    .join(' ');
}
