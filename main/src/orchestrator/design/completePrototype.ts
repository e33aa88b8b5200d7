import type { LoggerLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import type { IdeaComponentRouter } from '../ideaComponents/ideaComponentRouter';

interface CompletePrototypeDeps {
  ideaComponentRouter?: Pick<IdeaComponentRouter, 'applyChange'>;
  logger?: LoggerLike;
}

interface CompletedPrototype {
  projectId: number;
  ideaId: string;
  sourceSessionId?: string;
  sourceRunId?: string;
  /** The version of the idea that it shows. */
  builtAgainstVersion: number | null;
}

/** Notes that the idea has its design. The design stands, whatever comes of this. */
export async function completePrototype(
  { ideaComponentRouter, logger }: CompletePrototypeDeps,
  { projectId, ...prototype }: CompletedPrototype,
): Promise<void> {
  try {
    await ideaComponentRouter?.applyChange(projectId, {
      ...{ op: 'set-component-state', component: 'prototype', state: 'complete', source: 'flow' },
      ...prototype,
    });
  } catch (error) {
    const context = { ...prototype, error: errorMessage(error) };
    logger?.warn('[design] The idea has its design, but does not list it as complete', context);
  }
}
