import type { inferOutput } from '@trpc/tanstack-react-query';
import { useMemo } from 'react';
import type { ElementCommentAnchor, FeedbackBatch, FeedbackComment } from '../../../shared/types/feedback';
import { isElementAnchor } from '../../../shared/types/feedback';
import type { Session } from '../../../shared/types/session';
import { fromAll } from '../data/liveFeed';
import { fromSubscription, mainProcess, queries } from '../data/mainProcess';
import { useLiveQuery } from '../data/useLiveQuery';

const { artifacts, design, feedback } = mainProcess;

export type Prototype = NonNullable<inferOutput<typeof queries.design.prototype>>;

/** The page of a design session. Null while there is none. */
export const usePrototype = ({ id: sessionId, projectId }: Session) =>
  useLiveQuery(
    queries.design.prototype.queryOptions({ sessionId }),
    fromSubscription(artifacts.onArtifactChanged, { projectId }),
  );

/** The newest design spec of a session, and whether it can be approved. */
export const useDesignDraft = ({ id: sessionId, projectId }: Session) =>
  useLiveQuery(
    queries.design.draftStatus.queryOptions({ sessionId }),
    fromAll<unknown>(
      fromSubscription(design.onChanged, { projectId }),
      fromSubscription(artifacts.onArtifactChanged, { projectId }),
      fromSubscription(mainProcess.tasks.onTaskChanged, { projectId }),
    ),
  );

/** A comment on an element of the page. */
export interface DesignComment extends FeedbackComment {
  anchor: ElementCommentAnchor;
}

export interface DesignComments {
  comments: readonly DesignComment[];
  /** Oldest first. */
  rounds: readonly FeedbackBatch[];
}

/** All that was said about the page, and what became of it. */
export function useDesignComments(session: Session, prototype: Prototype | null | undefined): DesignComments {
  const { runId = '', atype = 'interactive-prototype' } = prototype ?? {};
  const { data } = useLiveQuery(
    queries.feedback.list.queryOptions({ runId, atype, sourceRef: session.designIdeaId ?? '' }),
    prototype ? fromSubscription(feedback.onFeedbackChanged, { projectId: session.projectId }) : undefined,
  );
  return useMemo(() => {
    const comments = (data?.comments ?? []).filter((comment): comment is DesignComment =>
      isElementAnchor(comment.anchor),
    );
    return { comments, rounds: data?.batches ?? [] };
  }, [data]);
}

export const unsentOf = ({ comments }: DesignComments): readonly DesignComment[] =>
  comments.filter(({ status }) => status === 'draft');

/** The agent gets them as its next message, and changes the page. */
export const sendComments = (comments: readonly DesignComment[]): Promise<unknown> => {
  const [first] = comments;
  if (!first) return Promise.resolve();
  const { runId, sourceRef } = first;
  const atype = first.atype === 'ui-prototype' ? 'ui-prototype' : 'interactive-prototype';
  return feedback.sendDesign.mutate({ runId, atype, sourceRef, commentIds: comments.map(({ id }) => id) });
};

/** What a person calls an element: its words, or else what it is. */
export function nameOfElement({ ancestorStack, pickedIndex }: ElementCommentAnchor): string {
  const { label, designId, tag } = ancestorStack[pickedIndex] ?? { label: null, designId: null, tag: 'page' };
  return label ? `“${label}”` : `the ${(designId ?? tag).replaceAll('-', ' ')}`;
}
