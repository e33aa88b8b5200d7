/*
 * Works out how far the parts of ideas have come, merging the rows stored in idea_components with
 * what the idea's body, designs, epics and tasks show. A lookup for one idea goes through the
 * batch, which cuts the ids into chunks. Every chunk runs five queries up front and then answers
 * from memory, so no idea costs a query of its own. A stored row replaces the derived state as a
 * whole, never field by field. Nothing is written here, so a derived state can change between two
 * calls.
 */
import {
  IDEA_COMPONENT_KEYS,
  type IdeaComponentKey,
  type IdeaComponentState,
} from '../../../../shared/types/ideaComponents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { extractArchDesignSection, extractIdeaSpecSection } from '../../../../shared/utils/markdownSections';
import { statement } from '../../database/statement';

/** All five parts of an idea, in the order of their keys. An idea that nobody knows has done nothing yet. */
export function resolveIdeaComponents(db: DatabaseLike, ideaId: string): IdeaComponentState[] {
  // The entry is there even for an unknown id, because resolveChunk goes through the ids asked for
  // and not through the rows found.
  return resolveIdeaComponentsBatch(db, [ideaId]).get(ideaId)!;
}

/** As many bodies as are held in memory at a time. */
const ID_CHUNK_SIZE = 400;

/** What was set for a part counts. Without that, it is complete when the idea has what it stands for. */
export function resolveIdeaComponentsBatch(
  db: DatabaseLike,
  ideaIds: readonly string[],
): Map<string, IdeaComponentState[]> {
  const resolved = new Map<string, IdeaComponentState[]>();
  // With 900 ids the chunks hold 400, 400 and 100. An empty list runs no query and gives an empty
  // map.
  for (let start = 0; start < ideaIds.length; start += ID_CHUNK_SIZE) {
    for (const [id, states] of resolveChunk(db, ideaIds.slice(start, start + ID_CHUNK_SIZE)))
      resolved.set(id, states);
  }
  return resolved;
}

function resolveChunk(db: DatabaseLike, ideaIds: readonly string[]): [string, IdeaComponentState[]][] {
  const ids = JSON.stringify(ideaIds);
  const stored = new Map(
    storedStates(db)
      .all(ids)
      .map(({ ideaId, ...state }) => [`${ideaId} ${state.component}`, state]),
  );
  const bodies = new Map(
    ideaBodies(db)
      .all(ids)
      .map(({ id, body }) => [id, body]),
  );
  const having = {
    prototype: idsOf(designedIdeas(db).all(ids)),
    epics: idsOf(ideasWithEpics(db).all(ids)),
    stories: idsOf(ideasWithTasks(db).all({ ids })),
  };
  // The Record type makes a new key fail to compile until it has a test here.
  const isThere: Record<IdeaComponentKey, (ideaId: string) => boolean> = {
    'idea-spec': (id) => extractIdeaSpecSection(bodies.get(id)) !== null,
    prototype: (id) => having.prototype.has(id),
    architecture: (id) => extractArchDesignSection(bodies.get(id)) !== null,
    epics: (id) => having.epics.has(id),
    stories: (id) => having.stories.has(id),
  };
  // A body is searched for its section only when no row is stored for that part, since ?? skips
  // its right side otherwise.
  return ideaIds.map((id) => [
    id,
    IDEA_COMPONENT_KEYS.map(
      (component) => stored.get(`${id} ${component}`) ?? derive(component, isThere[component](id)),
    ),
  ]);
}

function derive(component: IdeaComponentKey, isComplete: boolean): IdeaComponentState {
  return {
    component,
    state: isComplete ? 'complete' : 'incomplete',
    source: 'derived',
    sourceRunId: null,
    sourceSessionId: null,
    builtAgainstVersion: null,
    staleAt: null,
    staleReason: null,
    updatedAt: null,
  };
}

function idsOf(rows: { id: string }[]): Set<string> {
  return new Set(rows.map(({ id }) => id));
}

// One parameter holds all ids, so the number of ideas never changes how many statements there are.
const ASKED = 'SELECT value FROM json_each(?)';

/**
 * The rows are handed out as they are, so each alias must match a field of IdeaComponentState.
 */
const storedStates = statement<[ids: string], IdeaComponentState & { ideaId: string }>(`
  SELECT idea_id AS ideaId, component, state, source, source_run_id AS sourceRunId,
    source_session_id AS sourceSessionId, built_against_version AS builtAgainstVersion,
    stale_at AS staleAt, stale_reason AS staleReason, updated_at AS updatedAt
  FROM idea_components WHERE idea_id IN (${ASKED})`);

const ideaBodies = statement<[ids: string], { id: string; body: string | null }>(
  `SELECT id, body FROM ideas WHERE id IN (${ASKED})`,
);

/**
 * An idea whose designs have all been superseded counts as having none.
 */
const designedIdeas = statement<[ids: string], { id: string }>(
  `SELECT idea_id AS id FROM approved_designs WHERE superseded_at IS NULL AND idea_id IN (${ASKED})`,
);

const ideasWithEpics = statement<[ids: string], { id: string }>(
  `SELECT DISTINCT originating_idea_id AS id FROM epics WHERE originating_idea_id IN (${ASKED})`,
);

/**
 * A task counts for an idea directly or through its parent epic. The ids are needed in both
 * halves, hence the named parameter.
 */
const ideasWithTasks = statement<[{ ids: string }], { id: string }>(`
  SELECT originating_idea_id AS id FROM tasks WHERE originating_idea_id IN (SELECT value FROM json_each(@ids))
  UNION
  SELECT epics.originating_idea_id FROM tasks JOIN epics ON epics.id = tasks.parent_epic_id
  WHERE epics.originating_idea_id IN (SELECT value FROM json_each(@ids))`);
