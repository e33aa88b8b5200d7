/**
 * What agents ask, find and cannot do by themselves, in one list.
 *
 * Start with InboxStage.tsx: the list, and beside it the open item (OpenItem.tsx) with all one needs to judge it.
 *   asks/         tool calls, questions and gates as asks, wherever in the page they are answered
 *   dismissals.ts what is settled for good, and therefore late
 */
import type { Feature } from '../features';
import { later } from '../frame/later';
import { PendingAsks } from './asks/PendingAsks';
import { WaitingCount } from './WaitingCount';

export const feature: Feature = {
  views: [
    {
      id: 'inbox',
      Stage: later(() => import('./InboxStage'), 'InboxStage'),
      door: { name: 'Review', order: 1, keys: 'toggleReviewQueue', Count: WaitingCount },
    },
  ],
  Background: PendingAsks,
};
