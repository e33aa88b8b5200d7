/*
 * Declares the calls that control backlog sync per project, with their choices and answers, and
 * adds them to the context as one optional field. Conflicts are listed by project but resolved by
 * their own id.
 */
import type {
  ConflictAction,
  ConflictView,
  ProjectChoices,
  RemoteSyncStatus,
} from '../../../../../shared/types/remoteSync';
import type { RemoteProject } from '../../../../../shared/types/remoteSyncWire';

/**
 * `mode` decides the shape: only `join` carries a `remoteProjectId`, so the compiler rejects a
 * join without one.
 */
export type EnableProject = { projectId: number } & (
  | { mode: 'create' }
  | { mode: 'join'; remoteProjectId: string }
);

/**
 * A refusal is a resolved value, so awaiting without a throw doesn't mean success. Check `ok`
 * first, which also makes `reason` and `message` readable.
 */
export type EnableAnswer =
  | { ok: true }
  | {
      ok: false;
      reason: 'not_ready' | 'project_exists' | 'refused';
      message: string;
      /** The one that exists, to be joined instead. */
      project?: RemoteProject;
    };

/** The sync of backlogs between the user's computers. */
export interface RemoteSyncFacade {
  getStatus(): RemoteSyncStatus;
  getLog(projectId: number): string[];
  getProjectChoices(projectId: number): Promise<ProjectChoices>;
  enableProject(choice: EnableProject): Promise<EnableAnswer>;
  disableProject(projectId: number): Promise<void>;
  syncNow(projectId: number): Promise<void>;
  listConflicts(projectId: number, view: 'open' | 'resolved'): ConflictView[];
  resolveConflict(
    conflictId: string,
    action: ConflictAction,
  ): Promise<{ ok: true } | { ok: false; message: string }>;
  confirmHeldDeletes(projectId: number): Promise<void>;
  /** Answers how many came back. */
  restoreHeldDeletes(projectId: number): Promise<number>;
  resumeAfterRewind(projectId: number): Promise<void>;
}

declare module '../context' {
  interface RpcContext {
    /** Absent in a release build. */
    remoteSync?: RemoteSyncFacade;
  }
}
