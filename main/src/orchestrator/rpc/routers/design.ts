/*
 * Follows a design through a session and beyond: the prototype on show, the state of the newest
 * draft, its approval, and the approved page. The draftRevision and ideaVersion that draftStatus
 * returns are what a caller needs for approve, which names the exact draft and the idea version it
 * expects. Afterwards approvedDesign climbs from an epic or a task to its idea and reads the kept
 * page from disk. Prototypes and approvals go through shared router and service instances, the
 * rest through the database of the context.
 */
import { z } from 'zod';
import { ARTIFACT_PROTOTYPE_CSP } from '../../../../../shared/types/artifacts';
import type { DesignChangedEvent, DesignDraftStatus, ShownDesign } from '../../../../../shared/types/design';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { withContentPolicy } from '../../../utils/injectAfterLeadingDoctype';
import { ArtifactRouter } from '../../artifactRouter';
import { findEntityById } from '../../backlog/entityTable';
import { getCurrentApprovedDesign, readApprovedPage } from '../../design/approvedDesigns';
import { DesignHandoffService } from '../../design/designHandoff';
import { findDesignedIdea, findSessionPrototype } from '../../design/designSession';
import { resolveReopenIdeaId } from '../../design/flowDesignBinding';
import { findHandoffOfDraft } from '../../design/handoffTable';
import { findLatestDraft } from '../../design/specDrafts';
import { type RpcContext, requireField } from '../context';
import { designEvents, designProjectChannel } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/** The design of an idea, from the first draft to the approved page. */
export const designRouter = router({
  /** The idea that a run's prototype belongs to, if it is exactly one. */
  resolveReopenIdea: protectedProcedure
    .input(z.strictObject({ runId: z.string().min(1) }))
    .query(({ ctx, input }) => {
      const ideaId = resolveReopenIdeaId(databaseOf(ctx, 'resolveReopenIdea'), input.runId);
      return ideaId === null ? null : { ideaId };
    }),
  /** The page that people see in a session: the same one that its spec describes and an approval keeps. */
  prototype: protectedProcedure
    .input(z.strictObject({ sessionId: z.string() }))
    .query(({ ctx, input }) =>
      findSessionPrototype(databaseOf(ctx, 'prototype'), ArtifactRouter.getInstance(), input.sessionId),
    ),
  draftStatus: protectedProcedure
    .input(z.strictObject({ sessionId: z.string() }))
    .query(async ({ ctx, input: { sessionId } }): Promise<DesignDraftStatus | null> => {
      const db = databaseOf(ctx, 'draftStatus');
      // The only wait comes before the two reads below, so draft and idea are read with nothing
      // running in between.
      const prototype = await findSessionPrototype(db, ArtifactRouter.getInstance(), sessionId);
      const draft = findLatestDraft(db, sessionId);
      const idea = findDesignedIdea(db, sessionId);
      // Both are needed: a session that has a prototype but no draft yet gets null.
      if (!draft || !idea) return null;
      const { draftRevision, markdown, artifactId, artifactRevision } = draft;
      // A draft is fresh only while artifact and revision both match the page on show: written
      // against revision 3, it is stale once the session shows revision 4. Approval is looked up
      // for this draftRevision alone, so a newer draft does not inherit that of an earlier one.
      return {
        draftRevision,
        markdown,
        ideaVersion: idea.version,
        prototypeArtifactId: artifactId,
        prototypeRevision: artifactRevision,
        fresh: prototype?.artifactId === artifactId && prototype?.revision === artifactRevision,
        approved: findHandoffOfDraft(db, sessionId, draftRevision)?.state === 'complete',
      };
    }),
  approve: protectedProcedure
    .input(z.strictObject({ sessionId: z.string(), draftRevision: z.int(), expectedIdeaVersion: z.int() }))
    .mutation(({ ctx, input }) => {
      // Checks only that there is a database; the service works with its own dependencies.
      databaseOf(ctx, 'approve');
      return DesignHandoffService.getInstance().approve(input);
    }),
  onChanged: protectedProcedure
    .input(z.strictObject({ projectId: z.int() }))
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      eventToAsyncIterable<DesignChangedEvent>(designEvents, designProjectChannel(input.projectId), signal),
    ),
  /** Of an idea, or of the idea that an epic or a task comes from. */
  approvedDesign: protectedProcedure
    .input(z.strictObject({ entityId: z.string().min(1) }))
    .query(async ({ ctx, input: { entityId } }): Promise<ShownDesign | null> => {
      const db = databaseOf(ctx, 'approvedDesign');
      const idea = findIdeaBehind(db, entityId);
      const design = idea && getCurrentApprovedDesign(db, idea.id);
      // Null stands for two cases: no idea was found behind the entity, or the idea has no
      // approved design.
      if (!idea || !design) return null;
      // Taken from the service, so that pages are read under the folder it was set up with.
      const { snapshotBaseDir } = DesignHandoffService.getInstance().depsBag;
      const page = await readApprovedPage(snapshotBaseDir, design);
      const { id, ref, title } = idea;
      // An approved design whose page cannot be had is still returned, with html null and
      // htmlMissing set, so it differs from no design at all. The test is against null, so an
      // empty page counts as present. A page that is found gets the content policy before it
      // leaves.
      return {
        idea: { id, ref, title },
        design,
        ...(page === null
          ? { html: null, htmlMissing: true }
          : { html: withContentPolicy(page, ARTIFACT_PROTOTYPE_CSP) }),
      };
    }),
});

function databaseOf(ctx: RpcContext, procedure: string): DatabaseLike {
  return requireField(ctx, 'db', `[design.${procedure}]`);
}

/** An idea that is gone does not hide the one of the epic above. */
function findIdeaBehind(db: DatabaseLike, entityId: string) {
  const entity = findEntityById(db, entityId);
  // An idea stands for itself, and an unknown id gives undefined.
  if (!entity || entity.type === 'idea') return entity?.row;
  const { originating_idea_id, parent_epic_id } = entity.row;
  const epic = parent_epic_id ? findEntityById(db, parent_epic_id, 'epic')?.row : undefined;
  // The entity's own idea comes first, then that of its epic. If a task names an idea that is gone
  // and its epic names one that exists, the first turn finds nothing and the second returns the
  // epic's. Absent ids are skipped without a lookup.
  for (const ideaId of [originating_idea_id, epic?.originating_idea_id]) {
    const idea = ideaId ? findEntityById(db, ideaId, 'idea') : undefined;
    if (idea) return idea.row;
  }
  return undefined;
}
