import { Palette } from 'lucide-react';
import type { BacklogTaskItem } from '../../../shared/types/backlog';
import { DESIGN_KICKOFF_PROMPT } from '../../../shared/types/designKickoff';
import type { Action } from '../actions/action';
import { firstChat, sendToChat } from '../chat/sending';
import { mainProcess } from '../data/mainProcess';
import { requests } from '../data/requests';
import { goTo } from '../frame/journey';
import { attempt, showToast } from '../overlays/toastMessages';
import { PROTOTYPE_TAB } from './place';

export const designAction = ({ id, project_id: projectId }: BacklogTaskItem): Action => ({
  id: 'design.start',
  label: 'Design it',
  run: () => attempt(() => startDesign(projectId, id)),
});

/** Goes on with the prototype of a run, together with an agent. */
export const redesignAction = (runId: string, projectId: number): Action => ({
  id: 'design.goOn',
  label: 'Go on designing it',
  icon: Palette,
  run: () =>
    attempt(async () => {
      const idea = await mainProcess.design.resolveReopenIdea.query({ runId });
      if (idea) return startDesign(projectId, idea.ideaId);
      return showToast({
        text: 'It does not belong to one idea alone. Open the one you mean on the backlog.',
      });
    }),
});

const starting = new Set<string>();

/** Opens a session in which an agent begins to design the idea, and goes there. A second click opens no second one. */
async function startDesign(projectId: number, designIdeaId: string): Promise<void> {
  if (starting.has(designIdeaId)) return;
  starting.add(designIdeaId);
  try {
    await openDesignSession(projectId, designIdeaId);
  } finally {
    starting.delete(designIdeaId);
  }
}

async function openDesignSession(projectId: number, designIdeaId: string): Promise<void> {
  const { sessionId } = await requests.sessions.createQuick({ projectId, designIdeaId });
  try {
    await sendToChat(await firstChat(sessionId), DESIGN_KICKOFF_PROMPT);
  } catch (error) {
    await attempt(() => requests.sessions.delete(sessionId)); // or every try would leave one behind
    throw error;
  }
  goTo({ view: 'session', item: sessionId, tab: PROTOTYPE_TAB });
}
