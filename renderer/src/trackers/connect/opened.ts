import type { ListedProject } from '../../../../shared/types/project';
import { Value } from '../../data/store';

/** The project that is being connected. */
export const connecting = new Value<ListedProject | undefined>(undefined);
