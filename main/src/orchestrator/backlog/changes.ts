/** What can be asked of the backlog's writer. The fields decide what a change is; there is no word for it. */
import type {
  BacklogCategory,
  BacklogEntityType,
  BacklogPriority,
  IdeaAttachment,
  IdeaScope,
  TaskChangeAction,
  TaskExecutor,
  TaskFile,
} from '../../../../shared/types/backlog';
import type { ExperimentArm } from '../../../../shared/types/experiments';
import type { StoredEvent } from '../entityEvents';
import type { TaskDependency } from './dependencies';
import type { StoredEntity } from './entityTable';

interface ChangeBy {
  /** "user", "orchestrator", "agent:" with its role, a tracker's name, or another computer. */
  actor: string;
  /** The run in whose name it happens. */
  runId?: string | null;
  /** The word for it in the entity's history, instead of the usual one. */
  kind?: string;
}

/** What an entity says. Whatever its type has no room for is left out, except that only tasks have an executor. */
export interface EntityContent {
  title?: string;
  summary?: string | null;
  body?: string | null;
  priority?: BacklogPriority | null;
  category?: BacklogCategory | null;
  repo?: string | null;
  scope?: IdeaScope | null;
  executor?: TaskExecutor;
  attachments?: readonly IdeaAttachment[] | null;
}

export interface EntityFields extends EntityContent {
  sortOrder?: number | null;
  entryStageId?: string | null;
}

export interface CreateEntity extends ChangeBy, EntityContent {
  taskId?: undefined;
  entityType: BacklogEntityType;
  fields?: EntityFields;
  /** Instead of the stage on which its type begins. */
  initialStageId?: string | null;
  parentEpicId?: string | null;
  /** Absent, it is the idea that the run was started with. Null means none. */
  originatingIdeaId?: string | null;
  /** The tasks that a new task waits for, by id or ref. */
  dependsOn?: readonly string[];
  files?: readonly TaskFile[];
  experimentId?: string | null;
  experimentArm?: ExperimentArm | null;
  causedByRunId?: string | null;
  remote?: RemoteEnvelope;
}

export interface UpdateEntity extends ChangeBy {
  taskId: string;
  dependsOnTaskId?: undefined;
  entityType?: BacklogEntityType;
  fields?: EntityFields;
  stageId?: string;
  parentEpicId?: string | null;
  originatingIdeaId?: string | null;
  archived?: boolean;
  /** Shows a draft on the board. */
  approved?: true;
  /** Takes an idea off the board; its epics and tasks carry it on. */
  decomposed?: true;
  /** Brings an entity out of its experiment onto the board. */
  clearExperiment?: true;
  causedByRunId?: string | null;
  /** The files that the task is expected to touch, all of them. */
  files?: readonly TaskFile[];
  /** More tasks that it waits for, by id or ref. */
  dependsOn?: readonly string[];
  /** Refuses the change when somebody else has written the entity since. */
  expectedVersion?: number;
  remote?: RemoteEnvelope;
}

export interface ChangeDependency extends ChangeBy {
  /** By id or ref, as is the other one. */
  taskId: string;
  dependsOnTaskId: string;
  /** The task no longer waits for the other one. */
  removed?: true;
  entityType?: 'task';
  remote?: RemoteEnvelope;
}

export type TaskChange = CreateEntity | UpdateEntity | ChangeDependency;

/** What only another computer of the user may set. Times are written as they are given. */
export interface RemoteEnvelope {
  /** These three belong to a new entity, which has the same id and ref everywhere. */
  id?: string;
  ref?: string;
  createdAt?: string;
  approvedAt?: string | null;
  decomposedAt?: string | null;
  archivedAt?: string | null;
  /** Replaces all that the task waits for. */
  dependsOn?: readonly TaskDependency[];
  /** Stored together with a new entity or not at all. */
  alongside?: () => void;
}

export interface DeleteEntity {
  actor: string;
  taskId: string;
  entityType?: BacklogEntityType;
  runId?: string | null;
  /** A deletion on another computer takes only the entity itself. */
  remote?: { detachChildren?: boolean };
}

export interface TaskChangeResult {
  taskId: string;
  /** Absent when the change changed nothing. */
  event?: StoredEvent;
  /** The prerequisite of a dependency that was added or removed. */
  dependsOnTaskId?: string;
}

/** What a change has done, for those who hear of it and for what follows from it. */
export interface WrittenChange {
  result: TaskChangeResult;
  /** Null when nothing differed. Then nothing was written. */
  action: TaskChangeAction | null;
  /** Null for a new entity. */
  before: StoredEntity | null;
  after: StoredEntity;
}
