/** What the agent of a design session reads and reports. */
import { z } from 'zod';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { openFenceOf } from '../../../../shared/utils/markdownSections';
import { ArtifactRouter } from '../artifactRouter';
import { findBatch } from '../feedback/batchTable';
import { FeedbackRouter } from '../feedbackRouter';
import type { RunCaller } from '../mcpServer/agentCaller';
import { sliceOf } from '../mcpServer/answerPages';
import { registerAgentTool, ToolRefusal } from '../mcpServer/toolRegistry';
import { documentText, shortText } from '../mcpServer/toolTexts';
import { designEvents, designProjectChannel, emitGuarded } from '../rpc/events';
import { findDesignedIdea, findSessionPrototype } from './designSession';
import { renderOpenFeedback } from './openFeedback';
import { findLatestDraft, saveSpecDraft } from './specDrafts';

/**
 * The three tools follow the course of a design turn: read the context, save a spec for the
 * changed page, acknowledge the comments. Each handler starts with requireDesign, so the session
 * comes from the caller and never from the arguments.
 */
export function registerDesignTools({ db }: { db: DatabaseLike }): void {
  registerAgentTool({
    name: 'halvoran_get_design_context',
    callers: ['design'],
    access: 'read',
    upfront: true,
    description:
      'Tells what this session designs: the idea with its whole text, the prototype that people see, your latest design ' +
      'spec and the comments that wait. A long text comes in parts; go on at "next_offset".',
    input: z.object({ offset: z.int().min(0).default(0) }),
    async handler({ offset }, caller) {
      const { sessionId, idea } = requireDesign(db, caller);
      const prototype = await findSessionPrototype(db, ArtifactRouter.getInstance(), sessionId);
      const draft = findLatestDraft(db, sessionId);
      // Idea, spec and comments in this order. A part that is empty is dropped before joining, so
      // no heading stands without its text.
      const text = [
        `# ${idea.ref ?? idea.id}: ${idea.title}\n\n${idea.body?.trim() || 'The idea has no text yet.'}`,
        draft && `# Your latest design spec\n\n${draft.markdown}`,
        renderOpenFeedback(db, sessionId),
      ];
      // The offset counts within the joined text, not within one of its parts, so a slice may
      // begin in the idea and end in the spec.
      const { slice, next } = sliceOf(text.filter(Boolean).join('\n\n'), offset, caller.maxAnswer);
      // A spec is current only if both the artifact and its revision match the prototype. One
      // saved at revision 3 is out of date once the page is at 4, and the same number on another
      // artifact does not count.
      return {
        idea_id: idea.id,
        idea_version: idea.version,
        prototype: prototype && { atype: prototype.atype, revision: prototype.revision },
        draft_revision: draft?.draftRevision,
        draft_is_current:
          draft &&
          prototype !== null &&
          draft.artifactId === prototype.artifactId &&
          draft.artifactRevision === prototype.revision,
        text: slice,
        next_offset: next,
      };
    },
  });

  registerAgentTool({
    name: 'halvoran_save_design_draft',
    callers: ['design'],
    access: 'write',
    upfront: true,
    description:
      'Save the design spec that describes the prototype as it is now. Report the page first: a person can approve only a ' +
      'spec that was saved after the last change of the page.',
    input: z.object({ markdown: documentText.trim().min(1).describe('The whole spec, without its title.') }),
    async handler({ markdown }, caller) {
      const { sessionId, idea } = requireDesign(db, caller);
      // Markdown lets an unclosed code block run to the end of the text. In the answer of
      // halvoran_get_design_context the comments follow the spec and would be swallowed by it, so
      // such a spec is refused before anything is stored.
      const fence = openFenceOf(markdown);
      if (fence !== null) {
        throw new ToolRefusal('invalid_args', `The code block that begins with ${fence} is never closed.`);
      }
      // There may be no prototype yet. The spec is saved even so, and the answer then gives null
      // as the prototype's revision.
      const prototype = await findSessionPrototype(db, ArtifactRouter.getInstance(), sessionId);
      const draftRevision = saveSpecDraft(db, { sessionId, ideaId: idea.id, markdown, prototype });
      // Sent after the draft is stored, so whoever reads on this event finds it. The event carries
      // only the session's id, not the spec.
      emitGuarded(designEvents, designProjectChannel(caller.projectId), { sessionId });
      return { draft_revision: draftRevision, prototype_revision: prototype?.revision ?? null };
    },
  });

  registerAgentTool({
    name: 'halvoran_ack_design_feedback',
    callers: ['design'],
    access: 'write',
    upfront: true,
    description:
      'Say that the comments of a batch are worked into the prototype. Call it once the changed page is reported.',
    input: z.object({ batch_id: shortText, attempt_id: shortText }),
    async handler({ batch_id: batchId, attempt_id: attemptId }, caller) {
      const { sessionId } = requireDesign(db, caller);
      const batch = findBatch(db, batchId);
      // An unknown batch yields undefined here, which equals no session id. So a batch that does
      // not exist and one of another session get the same answer.
      if (batch?.sessionId !== sessionId) {
        throw new ToolRefusal('not_found', `This session has no comments with the batch_id ${batchId}.`);
      }
      const prototype = await findSessionPrototype(db, ArtifactRouter.getInstance(), sessionId);
      // The result is recorded with the revision of the page that holds the changes, so there must
      // be a page first.
      if (!prototype) throw new ToolRefusal('no_prototype', 'Report the page first.');
      // The attempt id is the one from the prompt that brought the comments; the outbox makes a
      // new one for each delivery, which tells a repeated delivery from the one before it.
      const { applied } = await FeedbackRouter.getInstance().applyBatchResult({
        ...{ batchId, attemptId },
        prototypeRevision: prototype.revision,
      });
      // Hands on what the router reports instead of assuming that the result was taken.
      return { acknowledged: applied };
    },
  });
}

/**
 * Looks the idea up anew at each call, so a session that loses its idea midway is refused from the
 * next call on. A caller without a session gets the same refusal, and what is returned has both
 * values present.
 */
function requireDesign(db: DatabaseLike, { sessionId }: RunCaller) {
  const idea = sessionId && findDesignedIdea(db, sessionId);
  if (sessionId && idea) return { sessionId, idea };
  throw new ToolRefusal('not_found', 'The idea of this session is gone, or can no longer be designed.');
}
