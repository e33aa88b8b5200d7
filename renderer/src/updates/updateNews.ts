import type { UpdaterEvent } from '../../../shared/types/updater';
import { Value } from '../data/store';

/** What was heard last of a new version. */
export const updateNews = new Value<UpdaterEvent | undefined>(undefined);
