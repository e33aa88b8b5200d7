/*
 * Checks each request about trackers with zod and passes it to the TrackerSyncFacade of the
 * context. Queries and mutations go through ask, which fetches the facade, awaits its answer and
 * turns tracker errors into RPC errors. The schemas build on each other: credentials and source
 * serve the wizard, while settings is the base of both the payload of connect and the patch of
 * updateSettings. The subscription onChanged takes another path: it listens on the channel of its
 * project and never asks the facade, so it needs none in the context.
 */
import { z } from 'zod';
import { BACKLOG_CATEGORIES, BACKLOG_PRIORITIES } from '../../../../../shared/types/backlog';
import {
  DIRECTION_MODES,
  GATED_MODES,
  MAPPING_TARGETS,
  NARROW_KINDS,
  PROVIDER_NEEDS_SECRET,
  SELECTION_MODES,
  TRACKER_PROVIDERS,
  type TrackerChange,
  type TrackerCredentials,
  TrackerError,
} from '../../../../../shared/types/trackerSync';
import { type RpcContext, requireField } from '../context';
import type { TrackerSyncFacade } from '../contracts/trackerSync';
import { codeTable, rethrowAsRpcError } from '../errors';
import { trackerProjectChannel, trackerSyncEvents } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

/**
 * Several tracker codes share one RPC code: five become CONFLICT and four PRECONDITION_FAILED. A
 * client that must tell them apart needs the message, where the tracker code comes first, as in
 * 'tracker_credentials: no key'. Only tracker_failed counts as an internal error.
 */
const trackerCodes = codeTable(TrackerError, {
  tracker_failed: 'INTERNAL_SERVER_ERROR',
  tracker_key_refused: 'PRECONDITION_FAILED',
  tracker_workspace_unusable: 'PRECONDITION_FAILED',
  tracker_identity_mismatch: 'CONFLICT',
  tracker_connection_not_found: 'NOT_FOUND',
  tracker_recovery_unavailable: 'CONFLICT',
  tracker_not_replaced: 'CONFLICT',
  tracker_credentials: 'PRECONDITION_FAILED',
  tracker_no_keychain: 'PRECONDITION_FAILED',
  tracker_revision_mismatch: 'CONFLICT',
  tracker_configuration: 'CONFLICT',
  tracker_same_issue: 'BAD_REQUEST',
});

/**
 * The question may answer with a plain value or with a promise; Awaited gives the caller the same
 * type for both.
 */
async function ask<Answer>(
  context: RpcContext,
  question: (trackers: TrackerSyncFacade) => Answer,
): Promise<Awaited<Answer>> {
  // Stands outside the try, so the error for a missing facade reaches the caller as requireField
  // threw it and is not looked up among the tracker codes.
  const trackers = requireField(context, 'trackerSync');
  try {
    // The await has to stay. A promise returned without it would reject after the try block was
    // left, and the catch would not see the tracker error.
    return await question(trackers);
  } catch (error) {
    return rethrowAsRpcError(error, trackerCodes);
  }
}

/**
 * Refuses the empty string but does not trim, so a single space still passes.
 */
const id = z.string().min(1);
/**
 * Strict, and extend keeps it so: a call that adds fields to this shape still refuses keys it does
 * not know.
 */
const ofConnection = z.strictObject({ connectionId: id });
const ofProject = z.strictObject({ projectId: z.int() });
/**
 * Both shapes of credentials start with this field, and it decides which of them is right. With {
 * provider: 'beads', apiKey: 'key' } the first shape matches, but the presence of apiKey is true
 * where the table of needed secrets says false, so the refinement refuses it. A key of spaces is
 * trimmed to nothing and fails earlier.
 */
const provider = z.enum(TRACKER_PROVIDERS);

/** Which of both shapes a tracker takes is checked here as well, so that no key is sent where none belongs. */
const credentials = z
  .union([
    z.strictObject({
      provider,
      apiKey: z.string().trim().min(1),
      baseUrl: z.string().trim().min(1).optional(),
      workspaceSlug: z.string().trim().min(1).optional(),
    }),
    z.strictObject({ provider, projectId: z.int(), workspaceDirToken: id.optional() }),
  ])
  .refine(
    (given) => 'apiKey' in given === PROVIDER_NEEDS_SECRET[given.provider],
    'The tracker takes other credentials.',
  )
  .transform((given) => given as TrackerCredentials);

/**
 * The wizard can ask with credentials typed just now or with those of an existing connection. Both
 * shapes are strict, so an object that carries both fits neither and is refused.
 */
const source = z.union([z.strictObject({ credentials }), ofConnection]);

/**
 * The two required ids may be empty strings, while pushContainerId must have content once it is
 * given. An absent narrowKind becomes 'all', so the facade always finds one.
 */
const selection = z.strictObject({
  containerId: z.string(),
  narrowId: z.string(),
  narrowKind: z.enum(NARROW_KINDS).default('all'),
  pushContainerId: id.optional(),
});

/**
 * Each direction may be left out. partialRecord matters in toProvider: a plain record over an enum
 * would demand every priority. { P0: 'critical', P6: null } passes, with null kept as a value of
 * its own, while { P9: 'x' } fails on its key. In toLocal the keys are free and the values are
 * checked.
 */
const priorityMapping = z.strictObject({
  toProvider: z.partialRecord(z.enum(BACKLOG_PRIORITIES), z.string().nullable()).optional(),
  toLocal: z.record(z.string(), z.enum(BACKLOG_PRIORITIES)).optional(),
});
/**
 * Follows the same pattern with the categories as keys: { bug: 'Bug' } passes and { epic: 'x' }
 * does not.
 */
const categoryMapping = z.strictObject({
  toProvider: z.partialRecord(z.enum(BACKLOG_CATEGORIES), z.string().nullable()).optional(),
  toLocal: z.record(z.string(), z.enum(BACKLOG_CATEGORIES)).optional(),
});

/**
 * A field added here reaches connect and updateSettings at once. Unless it is optional, connect
 * then demands it, whereas the patch makes it optional anyway. selectionJson is checked as text or
 * null only; whether the text parses is not tested here.
 */
const settings = z.strictObject({
  selectionMode: z.enum(SELECTION_MODES),
  selectionJson: z.string().nullable(),
  stateMapping: z.record(z.string(), z.enum(MAPPING_TARGETS)),
  statusSyncMode: z.enum(GATED_MODES),
  pullMode: z.enum(DIRECTION_MODES),
  pushMode: z.enum(DIRECTION_MODES),
  mirrorSubissues: z.boolean(),
  conflictMode: z.enum(DIRECTION_MODES),
  priorityMapping: priorityMapping.optional(),
  categoryMapping: categoryMapping.optional(),
});

/**
 * The field source holds a selection here, not the schema named source above. The origin of the
 * key is still missing and is added by payload. reconcile must be present but may be empty, and
 * its pairs accept no 'epic', unlike entity below.
 */
const newConnection = settings.extend({
  projectId: z.int(),
  source: selection,
  sourceLabel: z.string(),
  reconcile: z.array(z.strictObject({ entityType: z.enum(['idea', 'task']), entityId: id, externalId: id })),
});
/**
 * Exactly one origin of the key is accepted. With both credentials and connectionId, each strict
 * shape meets a key it does not know.
 */
const payload = z.union([newConnection.extend({ credentials }), newConnection.extend({ connectionId: id })]);

/**
 * Only connectionId is required. No field has a default, so what the caller leaves out is not
 * filled in, and a null selectionJson stays distinct from an absent one. The last three fields can
 * be changed later but are not accepted by connect.
 */
const patch = settings.partial().extend({
  connectionId: id,
  contentSyncMode: z.enum(GATED_MODES).optional(),
  archiveSyncMode: z.enum(GATED_MODES).optional(),
  pushTarget: z.boolean().optional(),
});

/**
 * Used by the calls that ask about links. stageUnlinkRuling adds cancelRemote, then takes type and
 * id off again, so the facade gets { cancelRemote } as the ruling.
 */
const entity = z.strictObject({ entityType: z.enum(['idea', 'epic', 'task']), entityId: id });

/** Connects a backlog with an outside issue tracker. The questions of the dialog carry keys: nobody may cache them. */
export const trackerRouter = router({
  wizardValidate: protectedProcedure
    .input(z.strictObject({ credentials }))
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.wizardValidate(input.credentials))),
  wizardGroups: protectedProcedure
    .input(source)
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.wizardGroups(input))),
  wizardFieldOptions: protectedProcedure
    .input(source)
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.wizardFieldOptions(input))),
  wizardStates: protectedProcedure
    .input(z.strictObject({ source, selection }))
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.wizardStates(input.source, input.selection))),
  wizardIssues: protectedProcedure
    .input(z.strictObject({ source, selection }))
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.wizardIssues(input.source, input.selection))),
  wizardPickWorkspace: protectedProcedure
    .input(z.strictObject({ provider }))
    .mutation(({ ctx, input }) => ask(ctx, (trackers) => trackers.wizardPickWorkspace(input.provider))),
  wizardInitWorkspace: protectedProcedure
    .input(z.strictObject({ credentials }))
    .mutation(({ ctx, input }) => ask(ctx, (trackers) => trackers.wizardInitWorkspace(input.credentials))),
  reconcilePreview: protectedProcedure
    .input(ofProject.extend({ issues: z.array(z.object({ externalId: id, title: z.string() })) }))
    .query(({ ctx, input }) =>
      ask(ctx, (trackers) => trackers.reconcilePreview(input.projectId, input.issues)),
    ),

  connect: protectedProcedure
    .input(payload)
    .mutation(({ ctx, input }) => ask(ctx, (trackers) => trackers.connect(input))),
  connections: protectedProcedure
    .input(ofProject)
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.connections(input.projectId))),
  mappings: protectedProcedure
    .input(ofConnection)
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.mappings(input.connectionId))),
  updateSettings: protectedProcedure
    .input(patch)
    .mutation(({ ctx, input: { connectionId, ...changes } }) =>
      ask(ctx, (trackers) => trackers.updateSettings(connectionId, changes)),
    ),
  rotateCredentials: protectedProcedure
    .input(ofConnection.extend({ credentials }))
    .mutation(({ ctx, input }) =>
      ask(ctx, (trackers) => trackers.rotateCredentials(input.connectionId, input.credentials)),
    ),
  disconnect: protectedProcedure
    .input(ofConnection)
    .mutation(({ ctx, input }) => ask(ctx, (trackers) => trackers.disconnect(input.connectionId))),
  syncNow: protectedProcedure
    .input(ofConnection)
    .mutation(({ ctx, input }) => ask(ctx, (trackers) => trackers.syncNow(input.connectionId))),
  pause: protectedProcedure
    .input(ofConnection)
    .mutation(({ ctx, input }) => ask(ctx, (trackers) => trackers.pause(input.connectionId))),
  resume: protectedProcedure
    .input(ofConnection)
    .mutation(({ ctx, input }) => ask(ctx, (trackers) => trackers.resume(input.connectionId))),
  probeRecovery: protectedProcedure
    .input(ofConnection)
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.probeRecovery(input.connectionId))),
  adoptNewWorkspace: protectedProcedure
    .input(ofConnection)
    .mutation(({ ctx, input }) => ask(ctx, (trackers) => trackers.adoptNewWorkspace(input.connectionId))),

  linksForEntity: protectedProcedure
    .input(entity)
    .query(({ ctx, input }) =>
      ask(ctx, (trackers) => trackers.linksForEntity(input.entityType, input.entityId)),
    ),
  hasLinkedDescendants: protectedProcedure
    .input(entity)
    .query(({ ctx, input }) =>
      ask(ctx, (trackers) => trackers.hasLinkedDescendants(input.entityType, input.entityId)),
    ),
  stageUnlinkRuling: protectedProcedure
    .input(entity.extend({ cancelRemote: z.boolean() }))
    .mutation(({ ctx, input: { entityType, entityId, ...ruling } }) =>
      ask(ctx, (trackers) => trackers.stageUnlinkRuling(entityType, entityId, ruling)),
    ),
  conflicts: protectedProcedure
    .input(ofConnection)
    .query(({ ctx, input }) => ask(ctx, (trackers) => trackers.conflicts(input.connectionId))),
  resolveConflictChoice: protectedProcedure
    .input(z.strictObject({ conflictId: z.int(), choice: z.enum(['remote', 'local']) }))
    .mutation(({ ctx, input }) =>
      ask(ctx, (trackers) => trackers.resolveConflictChoice(input.conflictId, input.choice)),
    ),

  onChanged: protectedProcedure
    .input(ofProject)
    .subscription(({ input, signal = NEVER_ABORTED }) =>
      eventToAsyncIterable<TrackerChange>(trackerSyncEvents, trackerProjectChannel(input.projectId), signal),
    ),
});
