import type { UseQueryResult } from '@tanstack/react-query';
import type { Question } from '../../../shared/types/questions';
import type { ReviewItem, ReviewItemStatus } from '../../../shared/types/reviews';
import { fromAll } from '../data/liveFeed';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';

/** Oldest first. */
export const useInboxItems = (projectId: number, status: ReviewItemStatus): UseQueryResult<ReviewItem[]> =>
  useLiveQuery(
    // What was found in work that has landed speaks of code that is there now.
    queries.reviewItems.list.queryOptions({ projectId, status, requireDeliveredSession: true }),
    fromSubscription(mainProcess.reviewItems.onChanged, { projectId }),
  );

/** Of all projects. */
export const usePendingQuestions = (): UseQueryResult<Question[]> =>
  useLiveQuery(
    queries.questions.listPending.queryOptions(),
    fromAll<unknown>(
      fromSubscription(mainProcess.questions.onQuestionCreated, undefined),
      fromSubscription(mainProcess.questions.onQuestionAnswered, undefined),
    ),
  );
