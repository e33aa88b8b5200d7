/*
 * Sets up a migrated database with one project and a TaskChangeRouter on it, for tests that need a
 * backlog. Entities are written through the router and read back from the same database, so a test
 * sees what was stored.
 */
import type Database from 'better-sqlite3';
import { createProject } from '../../main/src/database/repositories/projects';
import { selectTaskById } from '../../main/src/orchestrator/backlogReadModel';
import {
  type BacklogNeighbours,
  type CreateEntity,
  TaskChangeRouter,
} from '../../main/src/orchestrator/taskChangeRouter';
import type { BacklogEntityType, BacklogTaskItem } from '../../shared/types/backlog';
import { migratedDatabase } from './migratedDatabase';
import { recordingLogger } from './recordingLogger';

export interface Backlog {
  db: Database.Database;
  projectId: number;
  router: TaskChangeRouter;
  /** Answers the new entity's id. */
  add(entityType: BacklogEntityType, given?: Partial<CreateEntity>): Promise<string>;
  /** The id of a stage, by its position. */
  stage(position: number): string;
  item(id: string): BacklogTaskItem;
}

/** Project 1 with its empty board and the writer of its backlog. */
export function backlog(neighbours?: BacklogNeighbours): Backlog {
  const db = migratedDatabase();
  const projectId = createProject(db, 'Shop', '/shop').id;
  const router = TaskChangeRouter.initialize(db, { logger: recordingLogger(), ...neighbours });
  return {
    db,
    projectId,
    router,
    async add(entityType, given = {}) {
      // Given fields replace the default actor and title, but entityType comes last and holds:
      // add('task') alone asks for "A new task".
      const change = { actor: 'user', title: `A new ${entityType}`, ...given, entityType };
      return (await router.applyChange(projectId, change)).taskId;
    },
    // Composed, not looked up: position 3 in project 1 gives stage-board-1-default-3, whether or
    // not the board has such a stage.
    stage: (position) => `stage-board-${projectId}-default-${position}`,
    item: (id) => selectTaskById(db, id)!,
  };
}
