import {
  type BuiltInAgentMetadata,
  CANONICAL_AGENT_KEYS,
  type CanonicalAgentKey,
  isCliTool,
} from '../../../../shared/agents';
import { parseMarkdownFrontmatter } from '../../../../shared/utils/frontmatter';
import { buildBuiltInWorkflows, resolveWorkflowBundle } from '../builtInWorkflows';

export interface BuiltInAgent extends BuiltInAgentMetadata {
  role: string;
  /** The whole document, which an untouched agent is given as it is. */
  rawContent: string;
}

/** By agent key, in the order of `CANONICAL_AGENT_KEYS`. */
export type AgentCatalogue = ReadonlyMap<string, BuiltInAgent>;

let catalogue: AgentCatalogue | undefined;

/** The agents that ship with the built-in workflows. Their documents are read once. */
export function loadBuiltInAgents(): AgentCatalogue {
  catalogue ??= readCatalogue();
  return catalogue;
}

export function catalogueMatchesCanonical(agents: AgentCatalogue): boolean {
  return agents.size === CANONICAL_AGENT_KEYS.length && CANONICAL_AGENT_KEYS.every((key) => agents.has(key));
}

function readCatalogue(): AgentCatalogue {
  const documents = buildBuiltInWorkflows().flatMap(({ path }) => resolveWorkflowBundle(path).agents);
  const contentOf = new Map(documents.map(({ name, content }) => [name, content]));
  return new Map(
    CANONICAL_AGENT_KEYS.flatMap((key) => {
      const content = contentOf.get(key);
      return content === undefined ? [] : [[key, readAgent(key, content)] as const];
    }),
  );
}

function readAgent(agentKey: CanonicalAgentKey, rawContent: string): BuiltInAgent {
  const { frontmatter, body } = parseMarkdownFrontmatter(rawContent);
  const { role = '', description = '', tools = '' } = frontmatter;
  return {
    agentKey,
    name: `halvoran-${agentKey}`,
    role,
    description,
    systemPrompt: body.trim(),
    tools: tools.split(/\s*,\s*/).filter(isCliTool),
    rawContent,
  };
}
