import type { ProviderUsageState } from '../../../../../shared/types/providerUsage';
import { liveStateRouter } from './liveState';

/** How much of the user's subscriptions is used. */
export const providerUsageRouter = liveStateRouter<ProviderUsageState>(
  ({ providerUsage }) => providerUsage,
  () => ({}),
);
