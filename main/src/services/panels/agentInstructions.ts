import type { DbSession, Project } from '../../database';
import type { ConfigManager } from '../configManager';

export interface InstructionSources {
  sessions: {
    getDbSession(sessionId: string): DbSession | undefined;
    getProjectById(projectId: number): Pick<Project, 'system_prompt'> | undefined;
  };
  config?: Pick<ConfigManager, 'getSystemPromptAppend'>;
  /** What the agent of a design session is told beside everything else. */
  designBriefing?: () => string | undefined;
  /** The same for the agent that talks an idea through with the person who had it. */
  ideaBriefing?: () => string | undefined;
}

/** What any agent is told beside its own instructions; undefined when nobody has anything to say. */
export function agentInstructions(
  { sessions, config, designBriefing, ideaBriefing }: InstructionSources,
  sessionId: string,
  ofSpawn: string | undefined,
): string | undefined {
  const session = sessions.getDbSession(sessionId);
  const project = session && sessions.getProjectById(session.project_id);
  const briefing = session?.design_idea_id ? designBriefing?.() : undefined;
  const homeBriefing = session?.home_idea_id ? ideaBriefing?.() : undefined;
  const said = [config?.getSystemPromptAppend(), project?.system_prompt, briefing, homeBriefing];
  return [...said, ofSpawn?.trim()].filter(Boolean).join('\n\n') || undefined;
}
