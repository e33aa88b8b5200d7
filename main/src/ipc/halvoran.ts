import type { Messaging } from '../shell';
import { answerRequests, refuse } from './requests';

/** Older pages ask for this. Runs are approved at their gates, through the inbox. */
export function registerHalvoranHandlers(messaging: Pick<Messaging, 'handle'>): void {
  answerRequests(messaging, {
    'halvoran:approveRun': async () => refuse('NOT_IMPLEMENTED: halvoran:approveRun is pending epic 7'),
  });
}
