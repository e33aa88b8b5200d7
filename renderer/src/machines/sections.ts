import type { ComponentType } from 'react';
import { fleet } from './fleet/fleet';
import { hosts } from './hosts/hosts';
import { running } from './running/running';
import { worktrees } from './worktrees/worktrees';

/** One subject of the screen "Machines". */
export interface MachinesSection {
  id: string;
  /** Heading and content, in the wide column. Draws nothing where there is nothing to say. */
  Section: ComponentType;
  /** What can be done about it, at the right of the screen's head. */
  Head?: ComponentType;
}

/** From top to bottom. */
export const sections: readonly MachinesSection[] = [hosts, running, fleet, worktrees];
