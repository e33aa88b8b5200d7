import { statement } from '../statement';

/** Before the target branch moves. Changes nothing where an earlier landing has left something to do. */
export const beginLanding = statement<[sessionId: string, target: string]>(
  'INSERT OR IGNORE INTO landings_under_way (session_id, target) VALUES (?, ?)',
);

/** It has failed, or all that follows from it is done. */
export const endLanding = statement<[sessionId: string]>(
  'DELETE FROM landings_under_way WHERE session_id = ?',
);

export const landingsUnderWay = statement<[projectId: number], { sessionId: string; target: string }>(`
  SELECT session_id AS sessionId, target FROM landings_under_way
  JOIN sessions ON sessions.id = session_id WHERE project_id = ?`);
