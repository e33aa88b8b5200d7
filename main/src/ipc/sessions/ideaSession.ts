/*
 * Answers the page's wish to open the session of an idea. The arguments are checked before
 * openIdeaSession sees them, and its result goes back in a success envelope. A failed check and an
 * OpenIdeaSessionError both become a refusal with their own text, while other errors are thrown on
 * to answeringWithReason.
 */
import { z } from 'zod';
import type { OpenIdeaSessionRequest } from '../../../../shared/types/ideaSession';
import {
  type IdeaSessionDeps,
  OpenIdeaSessionError,
  openIdeaSession,
} from '../../services/sessions/ideaSession';
import type { Messaging } from '../../shell';
import { answeringWithReason, answerRequests, refuse } from '../requests';
import { validateInput } from '../validateInput';

const CHANNEL = 'sessions:open-idea-session';

export const OPEN_IDEA_SESSION_SCHEMA: z.ZodType<OpenIdeaSessionRequest> = z.object({
  projectId: z.number(),
  ideaId: z.string().min(1),
});

export function registerIdeaSessionHandler(
  messaging: Pick<Messaging, 'handle'>,
  deps: IdeaSessionDeps,
): void {
  answerRequests(messaging, {
    [CHANNEL]: (given) =>
      answeringWithReason(deps.logger, 'Failed to open the idea session', async () => {
        const request = validateInput(OPEN_IDEA_SESSION_SCHEMA, given, CHANNEL);
        if (!request.ok) return refuse(request.error);
        try {
          // Awaited inside the try, so that a rejection of openIdeaSession reaches the catch
          // below.
          return { success: true, data: await openIdeaSession(deps, request.value) };
        } catch (error) {
          if (error instanceof OpenIdeaSessionError) return refuse(error.message); // nothing has failed
          throw error;
        }
      }),
  });
}
