import {
  type GuardedModel,
  guardedModelByConcreteId,
  resolveModelAlias,
  sdkModelAndBetas,
} from '../../../../../shared/agents';
import type { LoggerLike } from '../../../../../shared/types/seams';
import { isModelUnavailableError, ModelAvailabilityService } from '../../modelAvailabilityService';
import { readResult, resultErrorText } from './agentMessages';

/** How much of an error is kept as the reason why a model is greyed out. */
const REASON_LENGTH = 200;

export interface ModelFallback {
  model: string;
  betas: ReturnType<typeof sdkModelAndBetas>['betas'];
  guarded: GuardedModel;
}

/** True when the failure means that a model which can be withdrawn has been. Later spawns then avoid it. */
export function noteModelUnavailabilityFromError(
  sdkModel: string | undefined,
  errorText: string,
  logger?: LoggerLike,
): boolean {
  const guarded = sdkModel && guardedModelByConcreteId(sdkModel);
  if (!guarded || !isModelUnavailableError(errorText)) return false;
  const reason = errorText.slice(0, REASON_LENGTH);
  ModelAvailabilityService.tryGetInstance()?.markUnavailable(guarded.concreteId, reason);
  logger?.warn(
    `[ClaudeCodeManager] ${guarded.label} appears unavailable (${errorText}); future spawns will fall back to ${guarded.fallbackAlias}.`,
  );
  return true;
}

/** The model to run the same turn on once more, or null when the message gives no reason to. */
export function modelUnavailableFallback(
  pinnedModel: string | undefined,
  message: unknown,
  logger?: LoggerLike,
): ModelFallback | null {
  const errorText = resultErrorText(message);
  const guarded = pinnedModel && guardedModelByConcreteId(pinnedModel);
  if (errorText === null || !guarded || readResult(message)?.isOutOfTurns) return null;
  if (!noteModelUnavailabilityFromError(pinnedModel, errorText, logger)) return null;
  const { model, betas } = sdkModelAndBetas(resolveModelAlias(guarded.fallbackAlias));
  return model && model !== 'auto' ? { model, betas, guarded } : null;
}
