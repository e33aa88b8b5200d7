import { statement } from '../statement';

export interface Landed {
  /** Runs that began later are no part of it. */
  landedAt: string;
  mergeSha: string | null;
}

/** Before the target branch moves. Changes nothing where an earlier landing has left something to do. */
export const beginLanding = statement<[sessionId: string, target: string]>(
  'INSERT OR IGNORE INTO landings_under_way (session_id, target) VALUES (?, ?)',
);

/** The target branch holds the work, whatever becomes of the session's branch from now on. */
export const confirmLanding = statement<[Landed & { sessionId: string }]>(`
  UPDATE landings_under_way SET landed_at = :landedAt, merge_sha = :mergeSha WHERE session_id = :sessionId`);

/** It has failed, or all that follows from it is done. */
export const endLanding = statement<[sessionId: string]>(
  'DELETE FROM landings_under_way WHERE session_id = ?',
);

export interface LandingUnderWay {
  sessionId: string;
  target: string;
  landedAt: string | null;
  mergeSha: string | null;
}

const SELECT = `
  SELECT session_id AS sessionId, target, landed_at AS landedAt, merge_sha AS mergeSha FROM landings_under_way`;

export const landingUnderWay = statement<[sessionId: string], LandingUnderWay>(
  `${SELECT} WHERE session_id = ?`,
);

export const landingsUnderWay = statement<[projectId: number], LandingUnderWay>(
  `${SELECT} JOIN sessions ON sessions.id = session_id WHERE project_id = ?`,
);
