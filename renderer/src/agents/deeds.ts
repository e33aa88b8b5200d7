/*
 * Carries out what a person does to agents: add, duplicate, save and take back. Each deed asks the
 * main process first and moves on or shows a message only once it has answered, so a failure
 * reaches the caller before anything is announced.
 */
import type { AgentEntry } from '../../../shared/types/agentCatalogue';
import { mainProcess } from '../data/mainProcess';
import { goTo } from '../frame/journey';
import { attempt, showToast } from '../overlays/toastMessages';
import { type AgentDraft, draftFrom } from './draft';
import { nameOf } from './groups';

const { agents } = mainProcess;

const open = ({ agentKey }: Pick<AgentEntry, 'agentKey'>) => goTo({ view: 'agents', tab: agentKey });

const FIRST_WORDS = 'Say here what this agent does, what it leaves alone, and what it hands back.\n';

export async function addAgent(projectId: number, name: string): Promise<void> {
  const description = `What ${name} is there for.`;
  const tools = ['Read', 'Grep', 'Glob'];
  // The key comes from the answer and is not worked out from the name here, so the agent can be
  // opened only after it exists.
  open(await agents.createCustom.mutate({ projectId, name, description, systemPrompt: FIRST_WORDS, tools }));
}

export async function duplicate(projectId: number, agentKey: string, newName: string): Promise<void> {
  open(await agents.duplicate.mutate({ projectId, agentKey, newName }));
}

/**
 * For a shipped agent the draft is stored as an override beside the original, which is what lets
 * takeBack return to it.
 */
export const save = (
  projectId: number,
  { agentKey, isCustom, role }: AgentEntry,
  draft: AgentDraft,
): Promise<AgentEntry> => {
  const agent = { projectId, agentKey, role, ...draft };
  return isCustom ? agents.updateCustom.mutate(agent) : agents.upsertOverride.mutate(agent);
};

/** A shipped agent is as it came again; one of the person's own is gone. */
export async function takeBack(projectId: number, agent: AgentEntry): Promise<void> {
  const { agentKey, isCustom, role } = agent;
  // Taken before the request, since afterwards this is the only copy that undo can work from.
  const before = draftFrom(agent);
  await (isCustom ? agents.deleteCustom : agents.resetOverride).mutate({ projectId, agentKey });
  // A deleted agent has to be created anew, with its key serving as the name. For a shipped one,
  // saving the earlier draft brings the override back.
  const restore = () =>
    isCustom
      ? agents.createCustom.mutate({ projectId, name: agentKey, role, ...before })
      : save(projectId, agent, before);
  showToast({
    text: isCustom ? `${nameOf(agent)} is gone.` : `${nameOf(agent)} works as it came again.`,
    undo: () => attempt(restore),
  });
}
