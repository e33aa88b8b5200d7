/*
 * Opens the session of an idea and offers that as an action. The main process is asked for the
 * session first, since its answer names both the session and the panel to go to.
 */
import type { BacklogTaskItem } from '../../../../shared/types/backlog';
import type { Action } from '../../actions/action';
import { requests } from '../../data/requests';
import { goTo } from '../../frame/journey';
import { attempt } from '../../overlays/toastMessages';

/** To the session in which the idea is talked through. It has only one. */
const openIdea = ({ id: ideaId, project_id: projectId }: BacklogTaskItem): Promise<void> =>
  attempt(async () => {
    const { sessionId, claudePanelId } = await requests.sessions.openIdeaSession({ projectId, ideaId });
    goTo({ view: 'session', item: sessionId, tab: claudePanelId });
  });

export const openAction = (idea: BacklogTaskItem): Action => ({
  id: 'backlog.openIdea',
  label: 'Open',
  keys: 'o',
  // An archived idea gives a reason here, which disables the action; undefined leaves it enabled.
  disabledBecause: () => (idea.archived_at ? 'It is in the archive. Put it back first.' : undefined),
  run: () => openIdea(idea),
});
