import type { LucideIcon } from 'lucide-react';

/** Something the person can do. Button, menu, palette and key all read the same record. */
export interface Action {
  /** Stays the same whatever the label says: "backlog.addIdea". */
  id: string;
  /** A verb: "Start a sprint". */
  label: string;
  /** The name of a shortcut that the whole application knows, or a key of the page's own: "mod+k", "j". */
  keys?: string;
  icon?: LucideIcon;
  /** Why it cannot be done now. Without a reason it can. */
  disabledBecause?: () => string | undefined;
  /** Left out of the palette: moving in lists and the like, which only make sense under the hand. */
  isOnlyKey?: boolean;
  run: () => unknown;
}
