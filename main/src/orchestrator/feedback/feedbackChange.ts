import type { FeedbackDocument } from '../../../../shared/types/feedback';
import type { FeedbackOpName, FeedbackResult } from './feedbackOps';

/** What a change has done. Without a changed document it was settled before, and nobody needs to hear of it. */
export interface Written<Name extends FeedbackOpName> {
  result: FeedbackResult<Name>;
  changed?: FeedbackDocument;
}
