/** What agents ask, find and cannot do by themselves, in one list. */
import type { Feature } from '../features';
import { PendingAsks } from './asks/PendingAsks';
import { InboxStage } from './InboxStage';
import { WaitingCount } from './WaitingCount';

export const feature: Feature = {
  views: [
    {
      id: 'inbox',
      Stage: InboxStage,
      door: { name: 'Review', order: 1, keys: 'toggleReviewQueue', Count: WaitingCount },
    },
  ],
  Background: PendingAsks,
};
