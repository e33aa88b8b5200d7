/** Of blocking edges that would close a circle, the newest goes, on whichever computer they meet. */
import { REMOTE_ACTOR } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { findEntityById } from '../../orchestrator/backlog/entityTable';
import type { TaskChangeRouter } from '../../orchestrator/taskChangeRouter';
import type { ConflictFiler } from './conflictRecords';
import { compareHlc } from './hlc';
import { isEdited, newState } from './merge';
import { type Dependency, readEntityProjection } from './projection';
import { getEntity, type SyncEntityState } from './store';

/**
 * `taskId` waits for `dependsOnId`. The stamp belongs to the task's whole list of dependencies, so
 * all edges of one task share it.
 */
export interface DependencyEdge {
  taskId: string;
  dependsOnId: string;
  hlc: string;
}

export interface DependencyArbiterDeps {
  db: DatabaseLike;
  router: TaskChangeRouter;
  filer: ConflictFiler;
  stampNow: () => string;
}

/**
 * Other kinds of dependency do not block and so cannot close a circle. The fixed order makes the
 * search find the same path for the same edges.
 */
const blockingPrerequisites = statement<[taskId: string], { id: string }>(
  "SELECT depends_on_task_id AS id FROM task_dependencies WHERE task_id = ? AND kind = 'blocking' ORDER BY id",
);

export class DependencyArbiter {
  constructor(private readonly deps: DependencyArbiterDeps) {}

  /** Whether the task may wait for the other one. Edges that are newer than this one make way for it. */
  async makeWay(
    projectId: number,
    task: SyncEntityState,
    prerequisite: string,
    hlc: string,
  ): Promise<boolean> {
    const { filer } = this.deps;
    const incoming = { taskId: task.entityId, dependsOnId: prerequisite, hlc };
    // Dropping one edge may leave another path, so the search is repeated until none is left or
    // the incoming edge loses.
    for (;;) {
      // If A is to wait for B, a path from B to A would close the circle, as when B waits for C
      // and C for A.
      const rival = this.latestEdgeOnPath(projectId, prerequisite, task.entityId);
      if (!rival) return true;
      // Only a strictly newer incoming edge loses. With equal stamps the edge that is already here
      // goes.
      if (compareHlc(hlc, rival.hlc) > 0) {
        filer.fileDependencyEdge(task, prerequisite, rival.hlc, rival);
        return false;
      }
      const owner = await this.drop(projectId, rival);
      filer.fileDependencyEdge(owner, rival.dependsOnId, hlc, incoming);
    }
  }

  /** Which edge from one task to another, over any number of tasks, was the last to be made. */
  latestEdgeOnPath(projectId: number, from: string, to: string): DependencyEdge | null {
    // Notes for each task from which one it was first reached. This gives a shortest path and
    // keeps the search from running round an existing circle.
    const reachedFrom = new Map<string, string | null>([[from, null]]);
    const open = [from];
    for (let task = open.shift(); task !== undefined && task !== to; task = open.shift()) {
      for (const { id } of blockingPrerequisites(this.deps.db).all(task)) {
        if (reachedFrom.has(id)) continue;
        reachedFrom.set(id, task);
        open.push(id);
      }
    }
    let latest: DependencyEdge | null = null;
    // Walks back from `to` until `from`, whose entry is null. If `to` was never reached, the first
    // lookup is undefined and the answer is null.
    for (let dependsOnId = to; ; ) {
      const taskId = reachedFrom.get(dependsOnId);
      if (taskId === undefined || taskId === null) return latest;
      const hlc = this.stampOf(projectId, taskId);
      if (!latest || compareHlc(hlc, latest.hlc) > 0) latest = { taskId, dependsOnId, hlc };
      dependsOnId = taskId;
    }
  }

  /** Of the last change to what the task waits for. */
  private stampOf(projectId: number, taskId: string): string {
    const { db, stampNow } = this.deps;
    const state = getEntity(db, 'task', taskId);
    const local = readEntityProjection(db, projectId, 'task', taskId);
    // Without a known stamp the edge counts as made now, and so as the newest. An agreed value
    // with an empty stamp sorts before all others.
    if (!state || !local) return stampNow();
    if (isEdited(state, local, 'depends_on')) return state.dirty['depends_on']?.hlc ?? stampNow();
    return state.base['depends_on']?.hlc ?? '';
  }

  private async drop(projectId: number, { taskId, dependsOnId }: DependencyEdge): Promise<SyncEntityState> {
    const { db, router } = this.deps;
    const local = readEntityProjection(db, projectId, 'task', taskId)!;
    // The change carries the whole list, so the remaining dependencies of every kind must be sent
    // along.
    const rest = (local.fields['depends_on'] as Dependency[]).filter(({ id }) => id !== dependsOnId);
    await router.applyChange(projectId, {
      ...{ actor: REMOTE_ACTOR, entityType: 'task', taskId },
      expectedVersion: findEntityById(db, taskId, 'task')!.row.version,
      remote: { dependsOn: rest.map(({ id, kind }) => ({ taskId: id, kind })) },
    });
    return getEntity(db, 'task', taskId) ?? newState(projectId, local);
  }
}
