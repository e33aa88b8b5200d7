/*
 * Sorts agents into the groups of the list and turns their keys into readable names.
 */
import type { AgentEntry } from '../../../shared/types/agentCatalogue';
import { capitalised } from '../components/words';

interface AgentGroup {
  name: string;
  agents: AgentEntry[];
}

/** What the agents of each role are there for. */
const ROLES: Record<string, readonly string[]> = {
  Plan: ['Interviewer', 'Analyst', 'Researcher', 'Designer', 'Architect', 'Critic', 'Planner', 'Scheduler'],
  Build: ['Developer', 'Tester'],
  Check: ['Reviewer', 'Verifier', 'Surveyor'],
};

/**
 * Shipped agents are grouped by role, the person's own stand together at the end whatever their
 * role, and empty groups are dropped. No role is in two lists, so an agent appears once.
 */
export function groupAgents(agents: readonly AgentEntry[], projectName: string): AgentGroup[] {
  const shipped = agents.filter(({ isCustom }) => !isCustom);
  const groups = Object.entries(ROLES).map(([name, roles]) => ({
    name,
    agents: shipped.filter(({ role }) => roles.includes(role)),
  }));
  // Catches shipped agents whose role is in none of the lists, so that none goes missing from the
  // list.
  const others = shipped.filter((agent) => !groups.some((group) => group.agents.includes(agent)));
  return [
    ...groups,
    { name: 'Learn', agents: others },
    { name: `Only in ${projectName}`, agents: agents.filter(({ isCustom }) => isCustom) },
  ].filter((group) => group.agents.length > 0);
}

/** Agents and workflows are called by their keys: "code-review" reads "Code review". */
export function keyInWords(key: string): string {
  // Only "ui" as a whole word is changed: "ui-review" becomes "UI review", while "build" stays as
  // it is.
  return capitalised(key.replace(/-/g, ' ').replace(/\bui\b/, 'UI'));
}

export const nameOf = ({ agentKey }: Pick<AgentEntry, 'agentKey'>): string => keyInWords(agentKey);
