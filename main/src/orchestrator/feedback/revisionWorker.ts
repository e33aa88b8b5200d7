/** Has a document written anew as its reader asked, while its run goes on waiting. */
import { parseAgentProviderDisabled } from '../../../../shared/agents/providerGuard';
import { ORCHESTRATOR_ACTOR, TaskChangeError } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { errorMessage } from '../../utils/errorMessage';
import { findEntityById } from '../backlog/entityTable';
import type { FeedbackRouter } from '../feedbackRouter';
import { readReviewItemRow } from '../inbox/reviewItemTable';
import type { TaskChangeRouter } from '../taskChangeRouter';
import { findBatch, revisionOf } from './batchTable';
import { listComments } from './comments';
import { composeNewBody } from './revisedBody';
import { askForRevision, type RevisionQuestion } from './revisionPrompt';
import type { DocumentRevision } from './sendFeedbackHandler';

export interface RevisionDeps {
  db: DatabaseLike;
  /** The message of its failure is for people. */
  queryFn: (question: RevisionQuestion) => Promise<{ revisedDocument: string }>;
  feedbackRouter: Pick<FeedbackRouter, 'apply'>;
  applyTaskChange: TaskChangeRouter['applyChange'];
}

/** Never rejects: a revision that fails leaves the idea alone, and its reader gets the comments back. */
export async function runRevisionBatch(
  revision: Omit<DocumentRevision, 'round'>,
  deps: RevisionDeps,
): Promise<void> {
  const { projectId, batchId } = revision;
  try {
    if (await revise(revision, deps))
      await deps.feedbackRouter.apply(projectId, { op: 'batch-applied', batchId });
  } catch (error) {
    const failure = { op: 'batch-failed', batchId, error: explain(error) } as const;
    await deps.feedbackRouter.apply(projectId, failure).catch(() => {
      // The database is out of reach. The next start gives the comments back.
    });
  }
}

function explain(error: unknown): string {
  if (error instanceof TaskChangeError && error.code === 'concurrency') {
    return 'the document changed during revision — resend to try again';
  }
  const message = errorMessage(error);
  return parseAgentProviderDisabled(message)?.message ?? message;
}

/** False when the batch was settled meanwhile, so that nothing is left to do. */
async function revise(
  { projectId, runId, batchId, atype, sourceRef, gateReviewItemIds }: Omit<DocumentRevision, 'round'>,
  { db, queryFn, applyTaskChange }: RevisionDeps,
): Promise<boolean> {
  const idea = findEntityById(db, sourceRef, 'idea')?.row;
  if (!idea) throw new Error('the idea is no longer there');
  const body = idea.body ?? '';
  const comments = listComments(db, runId, atype, sourceRef).filter((comment) => comment.batchId === batchId);
  const { revisedDocument } = await queryFn(askForRevision(atype, body, comments));
  if (!revisedDocument.trim()) throw new Error('the revision agent returned no document');
  const composed = composeNewBody(atype, body, revisedDocument);
  if (!composed.ok) throw new Error(composed.reason);

  if (findBatch(db, batchId)?.status !== 'pending') return false;
  if (!gateReviewItemIds.some((id) => readReviewItemRow(db, id)?.status === 'pending')) {
    throw new Error('review gate resolved during the revision — feedback was not applied');
  }
  await applyTaskChange(projectId, {
    actor: ORCHESTRATOR_ACTOR,
    entityType: 'idea',
    taskId: sourceRef,
    runId,
    kind: revisionOf(atype),
    expectedVersion: idea.version,
    fields: { body: composed.body },
  });
  return true;
}
