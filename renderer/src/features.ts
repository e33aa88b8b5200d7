import type { ComponentType } from 'react';
import type { Session } from '../../shared/types/session';
import type { Action } from './actions/action';
import type { Place } from './frame/place';
import type { SheetTab } from './frame/TabbedSheets';
import type { FindSource } from './overlays/palette/findings';

/** A screen: what fills the sheet, and what belongs beside it. */
export interface View {
  /** The `view` of its places. */
  id: string;
  /** Fills the stage: tabs if it has any, then its `Sheet`. */
  Stage: ComponentType<{ place: Place }>;
  Aside?: ComponentType<{ place: Place }>;
  /** The conversation that belongs to the screen. Without one it is the assistant's, once there is one. */
  Chat?: ComponentType<{ place: Place }>;
  /** A button at the foot of the rail that opens the view, and from within it returns. */
  door?: Door;
}

export interface Door {
  name: string;
  /** From left to right. */
  order: number;
  /** The name of its shortcut: "toggleBacklog". */
  keys?: string;
  /** How many things wait there. */
  Count?: ComponentType;
  icon?: Action['icon'];
}

/** What one subject adds to the page. Everything is optional. */
export interface Feature {
  views?: readonly View[];
  /**
   * A hook: what the subject shows of a session now, in tabs beside its chats and terminals. Their ids are the
   * `tab` of places, so no two subjects share one. `SessionHead` heads all sheets of a session. Undefined until it
   * is known; meanwhile a place that names one of them waits for it.
   */
  useSessionTabs?: (session: Session) => readonly SheetTab[] | undefined;
  /** What opens further ones, in the "+" of the strip. */
  newSessionTabs?: (session: Session) => readonly Action[];
  /** What can be done from everywhere. Screens offer their own actions with `useActions`. */
  actions?: readonly Action[];
  finds?: readonly FindSource[];
  /** The project's name and menu, at the top of the rail. */
  RailTop?: ComponentType;
  /** Groups of the rail, below those who need the person. */
  RailGroups?: ComponentType;
  /** Limits, at the foot of the rail. */
  Meters?: ComponentType;
  /** A strip across the top of every sheet, drawn only while something is wrong. */
  Warning?: ComponentType;
  /** Always mounted: asks it brings (`useAskSource`), live data for all screens, its dialogs. */
  Background?: ComponentType;
}

/** Every folder beside this file that has a `feature.ts` or `feature.tsx` is part of the page. */
export const allFeatures: readonly Feature[] = Object.values(
  import.meta.glob<{ feature: Feature }>('./*/feature.{ts,tsx}', { eager: true }),
).map(({ feature }) => feature);
