/*
 * Stores what is set for the parts of ideas in idea_components and tells listeners how the parts
 * stand afterwards. A change passes through the queue of its project into a transaction, where it
 * is checked and written; after the commit the parts are resolved anew, emitted and answered. Code
 * with a transaction of its own can join in through changeIdeaComponents, without the queue.
 */
import { EventEmitter } from 'node:events';
import {
  IDEA_COMPONENT_KEYS,
  IDEA_COMPONENT_PROGRESS,
  type IdeaComponentChange,
  type IdeaComponentKey,
  type IdeaComponentProgress,
  type IdeaComponentsChangedEvent,
  type IdeaComponentsResult,
} from '../../../../shared/types/ideaComponents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { SerialQueues } from '../../utils/serialQueues';
import { emitGuarded } from '../rpc/events';
import { resolveIdeaComponents } from './resolveIdeaComponents';

/** One channel per project. Each event tells all five parts of the idea as they are now. */
export const ideaComponentEvents = new EventEmitter().setMaxListeners(0);

export function ideaComponentProjectChannel(projectId: number): string {
  return `idea-components-project-${projectId}`;
}

export type IdeaComponentErrorCode = 'not_found' | 'invalid_payload';

/**
 * The code lets callers tell the cases apart: "invalid_payload" is thrown before anything is
 * written, "not_found" when a mark is to be cleared on a part that has no row.
 */
export class IdeaComponentError extends Error {
  override readonly name = 'IdeaComponentError';

  constructor(
    readonly code: IdeaComponentErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/** The one writer of what is set for the parts of ideas. The changes of a project run one after the other. */
export class IdeaComponentRouter {
  private static instance: IdeaComponentRouter | undefined;
  private readonly queues = new SerialQueues<number>();

  private constructor(private readonly db: DatabaseLike) {}

  /**
   * A second call replaces the instance, and the new one starts with empty queues: it does not
   * wait for changes that are still queued in the old one.
   */
  static initialize(db: DatabaseLike): IdeaComponentRouter {
    IdeaComponentRouter.instance = new IdeaComponentRouter(db);
    return IdeaComponentRouter.instance;
  }

  static getInstance(): IdeaComponentRouter {
    if (IdeaComponentRouter.instance) return IdeaComponentRouter.instance;
    throw new Error('IdeaComponentRouter has not been initialized.');
  }

  /** The project is that of the idea, as it is stored. */
  applyChange(projectId: number, change: IdeaComponentChange): Promise<IdeaComponentsResult> {
    // The first call runs the transaction, and the second calls the function that it returned, by
    // then after the commit. If the write throws, the second call is not reached, so nobody hears
    // of a change that was rolled back.
    return this.queues
      .of(projectId)
      .add(() => this.db.transaction(() => changeIdeaComponents(this.db, projectId, change))()());
  }
}

/** Part of a transaction. Call what it answers after the commit, which tells of the change. */
export function changeIdeaComponents(
  db: DatabaseLike,
  projectId: number,
  change: IdeaComponentChange,
): () => IdeaComponentsResult {
  refuseUnknown(change);
  write(db, projectId, change);
  return () => {
    const { ideaId } = change;
    const states = resolveIdeaComponents(db, ideaId);
    const event: IdeaComponentsChangedEvent = { projectId, ideaId, states };
    emitGuarded(ideaComponentEvents, ideaComponentProjectChannel(projectId), event);
    return { ideaId, states };
  };
}

function refuseUnknown(change: IdeaComponentChange): void {
  // The operations name their parts in different ways: one part, a list, or none at all. A mark
  // without a list passes as undefined and later means all parts.
  const components =
    'component' in change ? [change.component] : 'components' in change ? change.components : [];
  const unknown = components?.find((component) => !IDEA_COMPONENT_KEYS.includes(component));
  if (unknown !== undefined)
    throw new IdeaComponentError('invalid_payload', `No idea has a part "${unknown}".`);
  if (change.op === 'set-component-state' && !IDEA_COMPONENT_PROGRESS.includes(change.state)) {
    throw new IdeaComponentError('invalid_payload', `A part of an idea cannot be "${change.state}".`);
  }
}

function write(db: DatabaseLike, projectId: number, change: IdeaComponentChange): void {
  const { ideaId } = change;
  // Taken once per change, so all parts that are marked together carry the same time.
  const now = new Date().toISOString();
  switch (change.op) {
    case 'set-component-state': {
      const { component, state, source } = change;
      // Whatever the change leaves out is stored as null, and so replaces the run, session or
      // version of an earlier stamp instead of keeping it.
      const { sourceRunId = null, sourceSessionId = null, builtAgainstVersion = null } = change;
      const lineage = { sourceRunId, sourceSessionId, builtAgainstVersion };
      // A new stamp ends the staleness of a part whatever its new state is, even "incomplete".
      const stale = { staleAt: null, staleReason: null };
      upsert(db).run({ ideaId, projectId, component, state, source, ...lineage, ...stale, now });
      return;
    }
    case 'mark-stale':
      markStale(db, projectId, change, now);
      return;
    case 'clear-stale': {
      const { component } = change;
      // A part whose state merely follows from what the idea has is without a row, so there is no
      // mark to clear. A row that is not stale passes here, and the update then leaves it as it
      // is.
      if (!storedState(db).get(ideaId, component)) {
        const message = `no ledger row for idea ${ideaId} component ${component}`;
        throw new IdeaComponentError('not_found', message);
      }
      // Only what was complete is ever marked.
      clearStale(db).run(now, ideaId, component);
      return;
    }
    case 'delete-for-idea':
      deleteForIdea(db).run(ideaId);
  }
}

/** Only what was complete can go out of date. */
function markStale(
  db: DatabaseLike,
  projectId: number,
  {
    ideaId,
    staleReason,
    components = IDEA_COMPONENT_KEYS,
  }: Extract<IdeaComponentChange, { op: 'mark-stale' }>,
  now: string,
): void {
  // Goes through the resolved parts and not through the rows: a part that is complete without ever
  // having been set has no row yet, and gets its first one here to carry the mark.
  for (const current of resolveIdeaComponents(db, ideaId)) {
    const { component, state, source, sourceRunId, sourceSessionId, builtAgainstVersion } = current;
    // A marked part is stored as incomplete, so marking it again skips it, and the first reason
    // and time stay.
    if (state !== 'complete' || !components.includes(component)) continue;
    // Run, session and version are carried over, so the row still tells what the outdated work was
    // built against.
    upsert(db).run({
      ...{
        ideaId,
        projectId,
        component,
        sourceRunId,
        sourceSessionId,
        builtAgainstVersion,
        staleReason,
        now,
      },
      state: 'incomplete',
      source: source === 'derived' ? 'flow' : source, // "manual" would say that a person had seen it
      staleAt: now,
    });
  }
}

interface LedgerRow {
  ideaId: string;
  projectId: number;
  component: IdeaComponentKey;
  state: IdeaComponentProgress;
  source: string;
  sourceRunId: string | null;
  sourceSessionId: string | null;
  builtAgainstVersion: number | null;
  staleAt: string | null;
  staleReason: string | null;
  now: string;
}

/**
 * An idea has one row per part. Setting the part again overwrites the row but leaves created_at
 * and project_id as they were first written.
 */
const upsert = statement<[LedgerRow]>(`
  INSERT INTO idea_components (idea_id, project_id, component, state, source, source_run_id, source_session_id,
    built_against_version, stale_at, stale_reason, created_at, updated_at)
  VALUES (@ideaId, @projectId, @component, @state, @source, @sourceRunId, @sourceSessionId,
    @builtAgainstVersion, @staleAt, @staleReason, @now, @now)
  ON CONFLICT (idea_id, component) DO UPDATE SET
    state = excluded.state, source = excluded.source, source_run_id = excluded.source_run_id,
    source_session_id = excluded.source_session_id, built_against_version = excluded.built_against_version,
    stale_at = excluded.stale_at, stale_reason = excluded.stale_reason, updated_at = excluded.updated_at`);

const storedState = statement<[ideaId: string, component: string]>(
  'SELECT 1 FROM idea_components WHERE idea_id = ? AND component = ?',
);

/**
 * The last condition protects rows without a mark: a skipped part stays skipped and does not turn
 * complete.
 */
const clearStale = statement<[now: string, ideaId: string, component: string]>(`
  UPDATE idea_components SET state = 'complete', stale_at = NULL, stale_reason = NULL, updated_at = ?
  WHERE idea_id = ? AND component = ? AND stale_at IS NOT NULL`);

const deleteForIdea = statement<[ideaId: string]>('DELETE FROM idea_components WHERE idea_id = ?');
