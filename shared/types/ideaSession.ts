/** The one session in which an idea of the backlog is talked through. */

export interface OpenIdeaSessionRequest {
  projectId: number;
  ideaId: string;
}

export interface IdeaSession {
  sessionId: string;
  /** The run that the turns of its chat hang on. */
  chatRunId: string | null;
  claudePanelId: string;
}

/** The first message of the interview, shown as the user's own. `ideaRef` is the idea's name on the board. */
export function buildClarifyKickoffPrompt(ideaRef: string): string {
  return (
    `Begin clarifying idea ${ideaRef}. Read it first with halvoran_get_task, then interview me about the gaps — ` +
    'one focused round at a time. When we have settled the spec, rewrite the idea body via halvoran_update_task ' +
    'and stamp the idea-spec component complete.'
  );
}
