/*
 * Builds the actions of the frame itself and one for each view with a door. They change stored
 * wishes or the journey, never the page directly; the columns are then drawn from the new values.
 * The lists depend on the current width and arrangement, so the caller has to build them again
 * when those change.
 */
import { Keyboard, Search } from 'lucide-react';
import type { Action } from '../actions/action';
import type { AskDesk } from '../asks/askDesk';
import type { View } from '../features';
import { openPalette } from '../overlays/palette/Palette';
import { toggle } from './journey';
import { type Arrangement, toggleAside, type WindowWidth } from './layout';
import { wishes } from './layoutState';
import { viewsWithDoors } from './Rail';
import { focusNextRegion } from './regions';
import { openShortcutList } from './ShortcutList';

/** What can be done wherever one is. */
export function frameActions(asks: AskDesk, width: WindowWidth, { aside, chat }: Arrangement): Action[] {
  // The wishes are read when the action runs, while width and chat are those of the render that
  // built it.
  const toggleAsideNow = () => wishes.update((now) => toggleAside(width, now, chat));
  const closeAside: Action = {
    id: 'frame.closeAside',
    label: 'Close what lies on the sheet',
    keys: 'dismissOverlay',
    isOnlyKey: true,
    run: toggleAsideNow,
  };
  // The closing action exists only while the aside lies over the sheet; otherwise this list makes
  // no claim on its key.
  return [
    ...(aside === 'over' ? [closeAside] : []),
    {
      id: 'frame.find',
      label: 'Find anything',
      keys: 'mod+k',
      icon: Search,
      isOnlyKey: true,
      run: openPalette,
    },
    { id: 'frame.nextAsk', label: 'Go to who needs you next', keys: 'mod+j', run: () => asks.openNext() },
    {
      id: 'frame.rail',
      label: 'Show or hide the sessions',
      keys: 'toggleLeftRail',
      // Flips the wish, not what is visible: arrange weighs it against the window width.
      run: () => wishes.update((now) => ({ ...now, isRailOpen: !now.isRailOpen })),
    },
    {
      id: 'frame.aside',
      label: 'Show or hide the column at the right',
      keys: 'toggleRightRail',
      run: toggleAsideNow,
    },
    {
      id: 'frame.chat',
      label: 'Show or hide the chat',
      keys: 'toggleChat',
      run: () => wishes.update((now) => ({ ...now, isChatOpen: !now.isChatOpen })),
    },
    {
      id: 'frame.keys',
      label: 'Show all keys',
      keys: 'openShortcuts',
      icon: Keyboard,
      run: openShortcutList,
    },
    { id: 'frame.region', label: 'Go to the next column', keys: 'f6', isOnlyKey: true, run: focusNextRegion },
  ];
}

export const viewActions = (views: readonly View[]): Action[] =>
  viewsWithDoors(views).map(({ id, door }) => ({
    id: `frame.open.${id}`,
    label: door.name,
    icon: door.icon,
    keys: door.keys,
    // The same call as the door's button, so the key pressed within the view also leads back.
    run: () => toggle(id),
  }));
