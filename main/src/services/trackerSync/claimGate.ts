/**
 * One of the user's computers runs a tracker connection, when the project is the same on several. Two at once would
 * file every issue twice. Without a gate every connection runs here.
 */
import type { ClaimDecision, TrackerProvider } from '../../../../shared/types/trackerSync';

/** A connection as far as another computer could have the same one. */
export interface ClaimSubject {
  projectId: number;
  provider: TrackerProvider;
  workspaceId?: string | null;
  /** Only for people. */
  workspaceName?: string | null;
  baseUrl?: string | null;
}

export type { ClaimDecision };

/** Asked by the connections before they touch their tracker. */
export interface ClaimGate {
  /** Answers no when it cannot find out. */
  acquire(subject: ClaimSubject): Promise<ClaimDecision>;
  /** The connection is gone. */
  release(subject: ClaimSubject): void;
  /** Why the connection waits, or null. */
  holdReason(subject: ClaimSubject): string | null;
}

export interface LiveConnection extends ClaimSubject {
  id: string;
  status: 'active' | 'paused';
}

/** What whoever decides about claims may do with the connections here. */
export interface TrackerConnectionControl {
  listLive(projectId: number): LiveConnection[];
  /** Does nothing to one that is not running. */
  pause(connectionId: string): void;
  /** Asks the gate first. */
  resume(connectionId: string): Promise<ClaimDecision>;
}
