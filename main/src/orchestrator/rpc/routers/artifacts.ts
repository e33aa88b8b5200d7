/*
 * Reads, commits and edits artifacts, and streams their changes for one project. The lists by run,
 * session or idea first look up the owning row, because the project id comes from there and not
 * from the caller; without that row the list is empty. The two mutations reach the project through
 * the artifact's run and then hand an operation to the shared ArtifactRouter, inside a wrapper
 * that turns ArtifactError codes into RPC codes.
 */
import { z } from 'zod';
import { ARTIFACT_TYPES, type ArtifactChangedEvent } from '../../../../../shared/types/artifacts';
import { USER_ACTOR } from '../../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../../shared/types/seams';
import { withoutAbsent } from '../../../../../shared/utils/withoutAbsent';
import { getSession } from '../../../database/repositories/sessions';
import {
  ArtifactError,
  ArtifactRouter,
  artifactChangeEvents,
  artifactProjectChannel,
} from '../../artifactRouter';
import { selectArtifact, selectArtifactRun } from '../../artifacts/artifactTable';
import { findEntityById } from '../../backlog/entityTable';
import { listIdeaArtifactLinks } from '../../ideaComponents/listIdeaArtifactLinks';
import { type RpcContext, requireField } from '../context';
import { codeTable, rethrowAsRpcError } from '../errors';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/**
 * Three causes share NOT_FOUND. The message still starts with the finer code, such as "not_found:
 * ", so a caller can tell them apart.
 */
const artifactCodes = codeTable(ArtifactError, {
  not_found: 'NOT_FOUND',
  run_not_found: 'NOT_FOUND',
  wrong_project: 'NOT_FOUND',
  invalid_atype: 'BAD_REQUEST',
  invalid_payload: 'BAD_REQUEST',
  already_committed: 'CONFLICT',
});

const ofArtifact = z.strictObject({ artifactId: z.string() });

/** What runs leave for people to read and look at. */
export const artifactsRouter = router({
  get: protectedProcedure
    .input(ofArtifact.extend({ runId: z.string().optional(), atype: z.enum(ARTIFACT_TYPES).optional() }))
    .query(({ ctx, input: { artifactId, runId, atype } }) => {
      // Called for its check alone: a context without a database is refused here, and the artifact
      // is then read through the shared router.
      databaseOf(ctx, 'get');
      return artifacts().getById(artifactId, runId, atype);
    }),
  listByRun: protectedProcedure
    .input(z.strictObject({ runId: z.string(), committed: z.boolean().optional() }))
    .query(({ ctx, input: { runId, committed } }) => {
      const run = selectArtifactRun(databaseOf(ctx, 'listByRun')).get(runId);
      return run ? artifacts().listForRun(run.project_id, runId, withoutAbsent({ committed })) : [];
    }),
  listBySession: protectedProcedure
    .input(z.strictObject({ sessionId: z.string() }))
    .query(({ ctx, input: { sessionId } }) => {
      const session = getSession(databaseOf(ctx, 'listBySession'), sessionId);
      return session ? artifacts().listForSession(session.project_id, sessionId) : [];
    }),
  listByIdea: protectedProcedure
    .input(z.strictObject({ ideaId: z.string() }))
    .query(({ ctx, input: { ideaId } }) => {
      const db = databaseOf(ctx, 'listByIdea');
      const idea = findEntityById(db, ideaId, 'idea');
      if (!idea) return [];
      // Handed over as a function, so that the runs behind an idea are listed by the same
      // ArtifactRouter as in listByRun, without a filter on committed.
      const listForRun = (projectId: number, runId: string) => artifacts().listForRun(projectId, runId);
      return listIdeaArtifactLinks(db, listForRun, idea.row.project_id, ideaId);
    }),
  commit: protectedProcedure.input(ofArtifact).mutation(({ ctx, input: { artifactId } }) =>
    coded(() => {
      // This lookup has to stay inside coded: projectOf throws an ArtifactError, which becomes
      // NOT_FOUND only if the wrapper catches it.
      const projectId = projectOf(databaseOf(ctx, 'commit'), artifactId);
      return artifacts().apply(projectId, { op: 'commit', actor: USER_ACTOR, artifactId });
    }),
  ),
  update: protectedProcedure
    .input(
      ofArtifact.extend({
        label: z.string().trim().min(1).optional(),
        payloadJson: z.string().nullable().optional(),
      }),
    )
    .mutation(({ ctx, input }) =>
      coded(() => {
        const projectId = projectOf(databaseOf(ctx, 'update'), input.artifactId);
        // Although input is spread last, it cannot replace op or actor, since the strict schema
        // lets through no keys but artifactId, label and payloadJson.
        return artifacts().apply(projectId, withoutAbsent({ op: 'update', actor: USER_ACTOR, ...input }));
      }),
    ),
  onArtifactChanged: protectedProcedure
    .input(z.strictObject({ projectId: z.int() }))
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      eventToAsyncIterable<ArtifactChangedEvent>(
        artifactChangeEvents,
        artifactProjectChannel(input.projectId),
        signal,
      ),
    ),
});

/**
 * Fetched at each use and not once at load, because the instance exists only after
 * ArtifactRouter.initialize has run.
 */
const artifacts = () => ArtifactRouter.getInstance();

function databaseOf(ctx: RpcContext, procedure: string): DatabaseLike {
  return requireField(ctx, 'db', `[artifacts.${procedure}]`);
}

/**
 * Goes from the artifact to its run and from there to the project. A missing artifact and a
 * missing run end in the same error.
 */
function projectOf(db: DatabaseLike, artifactId: string): number {
  const row = selectArtifact(db).get(artifactId);
  const run = row && selectArtifactRun(db).get(row.run_id);
  if (run) return run.project_id;
  throw new ArtifactError('not_found', `There is no artifact ${artifactId}.`);
}

async function coded<Result>(work: () => Promise<Result>): Promise<Result> {
  try {
    // The await matters: a bare return would hand the promise out of the try, and a rejection
    // would miss the catch.
    return await work();
  } catch (error) {
    return rethrowAsRpcError(error, artifactCodes);
  }
}
