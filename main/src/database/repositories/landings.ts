import { statement } from '../statement';

/** Before the main branch moves. */
export const beginLanding = statement<[sessionId: string]>(
  'INSERT OR IGNORE INTO landings_under_way (session_id) VALUES (?)',
);

/** It has failed, or all that follows from it is done. */
export const endLanding = statement<[sessionId: string]>(
  'DELETE FROM landings_under_way WHERE session_id = ?',
);

export const landingsUnderWay = statement<[], { sessionId: string }>(
  'SELECT session_id AS sessionId FROM landings_under_way',
);
