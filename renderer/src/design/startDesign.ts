import type { BacklogTaskItem } from '../../../shared/types/backlog';
import { DESIGN_KICKOFF_PROMPT } from '../../../shared/types/designKickoff';
import type { Action } from '../actions/action';
import { firstChat, sendToChat } from '../chat/sending';
import { requests } from '../data/requests';
import { goTo } from '../frame/journey';
import { attempt } from '../overlays/toastMessages';
import { PROTOTYPE_TAB } from './place';

/** Opens a session in which an agent begins to design the idea, and goes there. */
const startDesign = ({ id, project_id: projectId }: Pick<BacklogTaskItem, 'id' | 'project_id'>) =>
  attempt(async () => {
    const { sessionId } = await requests.sessions.createQuick({ projectId, designIdeaId: id });
    try {
      await sendToChat(await firstChat(sessionId), DESIGN_KICKOFF_PROMPT);
    } catch (error) {
      await attempt(() => requests.sessions.delete(sessionId)); // or every try would leave one behind
      throw error;
    }
    goTo({ view: 'session', item: sessionId, tab: PROTOTYPE_TAB });
  });

export const designAction = (idea: BacklogTaskItem): Action => ({
  id: 'design.start',
  label: 'Design it',
  run: () => startDesign(idea),
});
