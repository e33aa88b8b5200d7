import type { UseQueryResult } from '@tanstack/react-query';
import {
  type DocumentFeedbackAtype,
  type FeedbackBatch,
  type FeedbackComment,
  type FeedbackDocument,
  type FeedbackLists,
} from '../../../../shared/types/feedback';
import { fromSubscription, mainProcess, queries } from '../../data/mainProcess';
import { useLiveQuery } from '../../data/useLiveQuery';

/** A text of a run, to which one can write notes. */
export interface NotedDocument extends FeedbackDocument {
  atype: DocumentFeedbackAtype;
}

/** All that was said about the texts of a run, and what became of it. */
export const useNotes = (runId: string, projectId: number): UseQueryResult<FeedbackLists> =>
  useLiveQuery(
    queries.feedback.list.queryOptions({ runId }),
    fromSubscription(mainProcess.feedback.onFeedbackChanged, { projectId }),
  );

export const isOfDocument =
  ({ atype, sourceRef }: FeedbackDocument) =>
  (other: FeedbackComment | FeedbackBatch): boolean =>
    other.atype === atype && other.sourceRef === sourceRef;
