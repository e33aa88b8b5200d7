/** A project's board with its ideas, epics and tasks, and the words in which its writers and readers speak. */
import type { RunStatus } from '../workflows/runStateMachine';
import type { IdeaComponentState } from './ideaComponents';

export const BACKLOG_ENTITY_TYPES = ['idea', 'epic', 'task'] as const;
export type BacklogEntityType = (typeof BACKLOG_ENTITY_TYPES)[number];

/** Highest first. */
export const BACKLOG_PRIORITIES = ['P0', 'P1', 'P2', 'P3', 'P4', 'P5', 'P6'] as const;
export type BacklogPriority = (typeof BACKLOG_PRIORITIES)[number];

export const BACKLOG_CATEGORIES = ['feature', 'bug', 'chore'] as const;
export type BacklogCategory = (typeof BACKLOG_CATEGORIES)[number];

export const IDEA_SCOPES = ['small', 'large'] as const;
export type IdeaScope = (typeof IDEA_SCOPES)[number];

/** Who performs a task. No sprint gives a human task a lane. */
export const TASK_EXECUTORS = ['agent', 'human'] as const;
export type TaskExecutor = (typeof TASK_EXECUTORS)[number];

/** The stages of every board. Code knows them by their position, never by their label. */
export const STAGE_POSITIONS = {
  idea: 1,
  readyForDevelopment: 6,
  /** Follows from the runs that work on a task; only the system puts an entity here. */
  inDevelopment: 7,
  done: 9,
  wontDo: 10,
} as const;

export const DONE_POSITION = STAGE_POSITIONS.done;

export interface BoardStage {
  id: string;
  board_id: string;
  label: string;
  /** CSS. */
  color_oklch: string;
  hint: string | null;
  position: number;
  write_policy: 'asserted' | 'derived';
  is_terminal: boolean;
  hidden_by_default: boolean;
}

/** Who writes. An agent is "agent:" followed by its role. */
export const USER_ACTOR = 'user';
export const ORCHESTRATOR_ACTOR = 'orchestrator';
export const AGENT_ACTOR_PREFIX = 'agent:';
/** Changes that another computer of the same user has made. */
export const REMOTE_ACTOR = 'halvoran-remote';
export const TRACKER_ACTORS: readonly string[] = ['linear', 'plane', 'dart', 'beads'];

export interface IdeaAttachment {
  id: string;
  name: string;
  /** Absolute; the bytes lie in the data directory. */
  path: string;
  /** MIME. */
  type: string;
  size: number;
}

/** A file that a task is expected to touch, relative to the repository. Lanes that own the same file take turns. */
export interface TaskFile {
  path: string;
  ownership: 'owned' | 'readonly';
}

/** A run that has not ended and works on the entity. */
export interface InFlowRun {
  runId: string;
  status: RunStatus;
  /** All of its steps are done; it waits to be landed or dismissed. */
  hasFinished: boolean;
  agent: string;
  sessionId: string | null;
  sessionName: string | null;
}

export interface BacklogMembership {
  kind: 'sprint' | 'experiment';
  id: string;
  label: string;
  status: string;
}

export interface DependencyRef {
  taskId: string;
  ref: string;
  title: string;
}

export interface DependencyOverlay {
  blockedBy: DependencyRef[];
  relatedTo: DependencyRef[];
  /** Waiting for a person does not count: no sprint would ever bring that prerequisite to "Done". */
  readyToWork: boolean;
  waitingOnHuman: string[];
}

/** One idea, epic or task. A field that its type does not have is null. */
export interface BacklogTaskItem extends Partial<DependencyOverlay> {
  id: string;
  project_id: number;
  type: BacklogEntityType;
  ref: string;
  title: string;
  summary: string | null;
  /** Markdown. */
  body: string | null;
  priority: BacklogPriority;
  category: BacklogCategory;
  repo: string | null;
  parent_epic_id: string | null;
  originating_idea_id: string | null;
  scope: IdeaScope | null;
  executor: TaskExecutor;
  board_id: string;
  stage_id: string;
  archived_at: string | null;
  /** Set once epics and tasks carry the idea on; it has left the board. */
  decomposed_at: string | null;
  /** Null for an idea, and for a draft whose plan nobody has approved yet. */
  approved_at: string | null;
  /** Belongs to one arm of an experiment, out of sight of the board. */
  experiment_id: string | null;
  sort_order: number | null;
  version: number;
  created_at: string;
  updated_at: string;

  stage_position: number;
  isDone: boolean;
  inFlow: InFlowRun[];
  /** One of these runs waits for the permission to use a tool. */
  awaitingReview: boolean;
  /** Copies of the task are worked on in an experiment that is not decided yet. */
  inExperiment: boolean;
  memberships: BacklogMembership[];

  children?: BacklogTaskItem[];
  childCount?: number;
  /** How many of an epic's tasks are still to be finished. */
  pendingTasks?: number;
  /** Only on the ideas of change events. */
  componentStates?: IdeaComponentState[];
}

export type TaskChangeAction = 'created' | 'updated' | 'stageMoved' | 'decomposed' | 'deleted';

export interface TaskChangedEvent {
  projectId: number;
  /** Of an entity of any type. */
  taskId: string;
  action: TaskChangeAction;
  actor: string;
  /** As it is now, or as it was before it was deleted. */
  task: BacklogTaskItem;
}

export type TaskChangeErrorCode =
  | 'not_found'
  | 'concurrency'
  | 'invalid_parent'
  | 'invalid_lineage'
  | 'idea_needs_epic'
  | 'invalid_dependency'
  | 'dependency_cycle'
  | 'forbidden_stage'
  | 'active_runs'
  | 'invalid_executor'
  | 'invalid_file'
  | 'empty_title'
  | 'experiment_sandboxed'
  | 'experiment_sweep_failed'
  | 'remote_only'
  | 'ref_conflict';

/** A change that the backlog refuses. Nothing of it is written. */
export class TaskChangeError extends Error {
  override readonly name = 'TaskChangeError';

  constructor(
    readonly code: TaskChangeErrorCode,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}
