import { nothingKnownOfModels } from '../../../../../shared/types/modelAvailability';
import { liveStateRouter } from './liveState';

/** Which of the models that can be withdrawn the user has. */
export const modelAvailabilityRouter = liveStateRouter(
  ({ modelAvailability }) => modelAvailability,
  nothingKnownOfModels,
);
