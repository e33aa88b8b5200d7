import type { Place } from '../frame/place';

/** The tab of a session that shows the workflow it runs. */
export const RUN_TAB = 'run';

/** A run whose session is gone has a screen of its own. */
export const placeOfRun = (run: { id: string; session_id: string | null }, isSessionThere: boolean): Place =>
  run.session_id && isSessionThere
    ? { view: 'session', item: run.session_id, tab: RUN_TAB }
    : { view: 'runs', item: run.id };
