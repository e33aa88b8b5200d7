/** What agents found, ask and wait for, in one list. */
import type { Feature } from '../features';
import { PendingAsks } from './asks/PendingAsks';

export const feature: Feature = {
  Background: PendingAsks,
};
