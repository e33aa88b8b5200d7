/** Lets agents see which parts an idea has, and record the ones that they finish. */
import { z } from 'zod';
import {
  IDEA_COMPONENT_KEYS,
  IDEA_COMPONENT_PROGRESS,
  type IdeaComponentState,
} from '../../../../shared/types/ideaComponents';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { findEntity } from '../backlog/entityTable';
import { resolveBacklogRef } from '../backlogReadModel';
import type { RunCaller } from '../mcpServer/agentCaller';
import { registerAgentTool, ToolRefusal } from '../mcpServer/toolRegistry';
import { shortText } from '../mcpServer/toolTexts';
import { listRunOwnedOrBatchIdeaIds } from '../runEntityOwnership';
import { IdeaComponentRouter } from './ideaComponentRouter';
import { resolveIdeaComponents } from './resolveIdeaComponents';

const idea = shortText.describe('An id or a ref, such as IDEA-042.');

/**
 * Both tools look the idea up with requireIdea, so reading and recording are refused on the same
 * grounds, and both answer with the stored id even if the agent gave a ref. Recording also needs
 * an initialized IdeaComponentRouter, though not before the first call.
 */
export function registerIdeaComponentTools({ db }: { db: DatabaseLike }): void {
  const callers = ['flow', 'chat'] as const;

  registerAgentTool({
    name: 'halvoran_get_idea_components',
    callers,
    access: 'read',
    upfront: true,
    description:
      'Tell which parts of an idea are complete, incomplete or skipped. A part with "stale" was complete until the ' +
      'idea changed.',
    input: z.object({ idea_id: idea }),
    handler({ idea_id }, caller) {
      const { id } = requireIdea(db, idea_id, caller);
      return { idea_id: id, components: resolveIdeaComponents(db, id).map(told) };
    },
  });

  registerAgentTool({
    name: 'halvoran_set_idea_component',
    callers,
    access: 'report',
    upfront: true,
    description:
      'Record how far a part of an idea has come. Call it after the write that it is about, since a changed body ' +
      'makes the later parts stale.',
    input: z.object({
      idea_id: idea,
      component: z.enum(IDEA_COMPONENT_KEYS),
      state: z.enum(IDEA_COMPONENT_PROGRESS),
    }),
    async handler({ idea_id, component, state }, caller) {
      // The version is read before the change waits in the queue of its project, so the stamp
      // names the one that the idea had when the agent called.
      const { id, version } = requireIdea(db, idea_id, caller);
      const { projectId, runId, sessionId } = caller;
      const { states } = await IdeaComponentRouter.getInstance().applyChange(projectId, {
        op: 'set-component-state',
        ...{ ideaId: id, component, state },
        source: 'flow',
        sourceRunId: runId,
        sourceSessionId: sessionId,
        builtAgainstVersion: version,
      });
      return { idea_id: id, components: states.map(told) };
    },
  });
}

/**
 * A part without a reason gets undefined, which JSON leaves out, so agents see "stale" just on the
 * parts that have one.
 */
function told({ component, state, staleReason }: IdeaComponentState) {
  return { component, state, stale: staleReason ?? undefined };
}

const ideasOfSession = statement<[sessionId: string], { home: string | null; design: string | null }>(
  'SELECT home_idea_id AS home, design_idea_id AS design FROM sessions WHERE id = ?',
);

/** An agent speaks for the ideas of its run, or for the one that its session is about. */
function requireIdea(db: DatabaseLike, identifier: string, { projectId, runId, sessionId }: RunCaller) {
  // What is given counts as an id if an entity of the project has it, and is tried as a ref
  // otherwise.
  const id = findEntity(db, projectId, identifier)
    ? identifier
    : resolveBacklogRef(db, projectId, identifier);
  const session = sessionId ? ideasOfSession(db).get(sessionId) : undefined;
  // The ideas of the session may be null or undefined. That is why the id is tested before the
  // search below: an identifier that leads nowhere could otherwise match such an empty entry.
  const own = [...listRunOwnedOrBatchIdeaIds(db, runId), session?.home, session?.design];
  const found = id && own.includes(id) ? findEntity(db, projectId, id) : undefined;
  if (found?.type === 'idea') return { id: found.row.id, version: found.row.version };
  // An unknown idea, one that belongs to somebody else and an entity of another type all get the
  // same refusal, so the answer does not tell an agent which of these it was.
  throw new ToolRefusal('not_found', `There is no idea ${identifier} here. halvoran_get_run names yours.`);
}
