/*
 * Lets a person see and answer the questions that agents ask while they work. Open questions are
 * read from the database in the context, while answers go through the one shared `QuestionRouter`.
 * Two subscriptions pass on the events for created and answered questions.
 */
import { z } from 'zod';
import type { QuestionAnsweredEvent, QuestionCreatedEvent } from '../../../../../shared/types/questions';
import { selectPendingQuestions } from '../../questionListing';
import { QuestionNotFoundError, QuestionRouter } from '../../questionRouter';
import { requireField } from '../context';
import { codeTable, rethrowAsRpcError } from '../errors';
import { questionEvents } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/**
 * `answers` maps strings to strings, so a list as a value is refused. The form of `annotations` is
 * not checked here.
 */
const answer = z.strictObject({
  answers: z.record(z.string(), z.string()),
  annotations: z.unknown().optional(),
  attachments: z.array(z.string()).optional(),
});

/**
 * Only a question that cannot be found gets a code in this table.
 */
const questionCodes = codeTable(QuestionNotFoundError, { not_found: 'NOT_FOUND' });

/** What agents ask in the middle of their work. */
export const questionsRouter = router({
  listPending: protectedProcedure.query(({ ctx }) => selectPendingQuestions(requireField(ctx, 'db'))),
  answer: protectedProcedure
    .input(z.strictObject({ questionId: z.string(), answer }))
    .mutation(async ({ ctx, input }) => {
      // The value is not used. The call only makes the mutation fail early when the context has no
      // database.
      requireField(ctx, 'db');
      const { questionId, answer } = input;
      // The `catch` covers only the promise of `respond`; an error from `getInstance` itself is
      // not translated.
      await QuestionRouter.getInstance()
        .respond(questionId, answer)
        .catch((error) => rethrowAsRpcError(error, questionCodes));
      return { success: true as const };
    }),
  onQuestionCreated: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<QuestionCreatedEvent>(questionEvents, 'created', signal),
  ),
  onQuestionAnswered: protectedProcedure.subscription(({ signal = NEVER_ABORTED }) =>
    eventToAsyncIterable<QuestionAnsweredEvent>(questionEvents, 'answered', signal),
  ),
});
