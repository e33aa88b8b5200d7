import type { Artifact } from '../../../shared/types/artifacts';
import { isDesignFeedbackAtype } from '../../../shared/types/feedback';
import { mainProcess } from '../data/mainProcess';
import { PROTOTYPE_TAB } from '../design/place';
import { goTo } from '../frame/journey';
import { placeOfRun } from '../runs/place';
import { currentSessions } from '../sessions/sessionStore';
import { documentTabOf } from './documentsData';

/** Among the tabs of its session or, once another run has taken its place there, of the run alone. */
export async function openDocument(document: Pick<Artifact, 'runId'> & { atype: string }): Promise<void> {
  const run = await mainProcess.runs.get.query({ runId: document.runId });
  const session = currentSessions().find(({ id }) => id === run.session_id);
  const isThere = session !== undefined && [session.runId, session.chatRunId].includes(run.id);
  // A design session has one tab for its page, whatever kind that is.
  const isDesigned = isThere && session.designIdeaId !== null && isDesignFeedbackAtype(document.atype);
  goTo({ ...placeOfRun(run, isThere), tab: isDesigned ? PROTOTYPE_TAB : documentTabOf(document) });
}
