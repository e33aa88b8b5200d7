/**
 * The process-wide emitters behind the page's subscriptions. Whoever changes something emits here, and only
 * after the change is committed.
 */
import { EventEmitter } from 'node:events';
import type { CloudStatus } from '../../../../shared/types/cloudAccount';
import type {
  HostsChangedEvent,
  HostTerminalExitEvent,
  PreflightProgressEvent,
} from '../../../../shared/types/hosts';
import type {
  PersistentAgentsChange,
  PersistentAgentThreadEvent,
} from '../../../../shared/types/persistentAgents';
import type { RemoteSyncStatus } from '../../../../shared/types/remoteSync';
import type { TrackerChange } from '../../../../shared/types/trackerSync';

/** "changed" with {runId, status}, once for every committed status write. */
export const runStatusEvents = processWideEmitter();
/** "transition" with a run's step transition. */
export const stepTransitionEvents = processWideEmitter();
/** "created" with {question}, "answered" with {questionId, runId, status}. */
export const questionEvents = processWideEmitter();
/** "created" with the pending approval, "decided" with {approvalId, decision}. */
export const approvalEvents = processWideEmitter();
/** "detected" with {runId, approvalId?, reason, detectedAt}. */
export const stuckRunEvents = processWideEmitter();
/** One channel per project, with the whole comment and batch lists of the document that changed. */
export const feedbackEvents = processWideEmitter();
/** One channel per project, with {sessionId} when its agent has saved a design spec or a person has approved one. */
export const designEvents = processWideEmitter();
/** "changed" with {sessionId, status}. */
export const gitStatusEvents = processWideEmitter();
/** "statusChanged" with {experimentId, projectId, status}. */
export const experimentEvents = processWideEmitter();
/** "changed", "preflightProgress" and "terminalExit"; see shared/types/hosts.ts. */
export const hostEvents = processWideEmitter();
export const HOSTS_CHANNEL = 'changed';

export function emitHostsChanged(event: HostsChangedEvent): void {
  emitGuarded(hostEvents, HOSTS_CHANNEL, event);
}

export function emitPreflightProgress(event: PreflightProgressEvent): void {
  emitGuarded(hostEvents, 'preflightProgress', event);
}

export function emitHostTerminalExit(event: HostTerminalExitEvent): void {
  emitGuarded(hostEvents, 'terminalExit', event);
}
/** One channel per session, with what happened to one of its browser tabs. */
export const webTabEvents = processWideEmitter();
/** "changed" with what agents ask to do with browser tabs, and what they may do. */
export const webConsentEvents = processWideEmitter();

/** `CLOUD_CHANGED_CHANNEL` with the new status. */
export const cloudAccountEvents = processWideEmitter();
export const CLOUD_CHANGED_CHANNEL = 'cloud-changed';

export function emitCloudChanged(status: CloudStatus): void {
  emitGuarded(cloudAccountEvents, CLOUD_CHANGED_CHANNEL, status);
}

/** `REMOTE_SYNC_CHANGED_CHANNEL` with the new status. */
export const remoteSyncEvents = processWideEmitter();
export const REMOTE_SYNC_CHANGED_CHANNEL = 'remote-sync-changed';

export function emitRemoteSyncChanged(status: RemoteSyncStatus): void {
  emitGuarded(remoteSyncEvents, REMOTE_SYNC_CHANGED_CHANNEL, status);
}

/** One channel per project, with what has changed about one of its connections to issue trackers. */
export const trackerSyncEvents = processWideEmitter();

export function trackerProjectChannel(projectId: number): string {
  return `tracker-project-${projectId}`;
}

export function emitTrackerChange(change: TrackerChange): void {
  emitGuarded(trackerSyncEvents, trackerProjectChannel(change.projectId), change);
}

/** `PERSISTENT_AGENTS_CHANNEL`, and one channel for the thread of each agent. */
export const persistentAgentEvents = processWideEmitter();
export const PERSISTENT_AGENTS_CHANNEL = 'changed';

export function persistentAgentThreadChannel(agentId: string): string {
  return `thread-${agentId}`;
}

export function emitPersistentAgentsChanged(change: PersistentAgentsChange): void {
  emitGuarded(persistentAgentEvents, PERSISTENT_AGENTS_CHANNEL, change);
}

export function emitPersistentAgentThreadEvent(event: PersistentAgentThreadEvent): void {
  emitGuarded(persistentAgentEvents, persistentAgentThreadChannel(event.agentId), event);
}

export function feedbackProjectChannel(projectId: number): string {
  return `feedback-project-${projectId}`;
}

export function designProjectChannel(projectId: number): string {
  return `design-project-${projectId}`;
}

export function emitRunStatusChanged(runId: string, status: string): void {
  emitGuarded(runStatusEvents, 'changed', { runId, status });
}

/** Reaches every listener. One that throws harms neither the others nor the work that has just been done. */
export function emitGuarded(emitter: EventEmitter, eventName: string, payload: unknown): void {
  for (const listener of emitter.rawListeners(eventName)) {
    try {
      listener.call(emitter, payload);
    } catch (error) {
      console.error(`[Events] A listener of "${eventName}" failed:`, error);
    }
  }
}

/** Any number of subscriptions may listen. */
function processWideEmitter(): EventEmitter {
  return new EventEmitter().setMaxListeners(0);
}
