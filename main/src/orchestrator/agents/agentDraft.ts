/** What an editor, or an assistant, may make of an agent. */
import {
  CLI_TOOLS,
  isAgentModelAlias,
  isCliTool,
  isWorkflowLaunchableRuntime,
  RUNTIME_CAPABILITIES,
} from '../../../../shared/agents';
import { parseMarkdownFrontmatter } from '../../../../shared/utils/frontmatter';
import { ensureResultSection } from './agentMarkdown';
import type { AgentFields } from './agentOverrideTable';
import { isGrantableMcpServer } from './mcpGrants';

export type AgentOverrideErrorCode =
  | 'empty_description'
  | 'empty_tools'
  | 'forbidden_tool'
  | 'invalid_mcp'
  | 'forbidden_writer_call'
  | 'frontmatter_in_body'
  | 'invalid_model'
  | 'invalid_runtime'
  | 'invalid_key'
  | 'reserved_key'
  | 'duplicate_key'
  | 'version_conflict';

export class AgentOverrideError extends Error {
  override readonly name = 'AgentOverrideError';

  constructor(
    readonly code: AgentOverrideErrorCode,
    message: string,
  ) {
    super(message);
  }
}

/** An absent field clears what is stored. */
export interface AgentDraft {
  description: string;
  systemPrompt: string;
  tools: readonly string[];
  enabledMcps?: readonly string[];
  role?: string | null;
  model?: string | null;
  runtime?: string | null;
  providerModel?: string | null;
  /** Counts where there is no `providerModel`. */
  codexModel?: string | null;
}

/** Longer keys make file names that some disks refuse. */
const LONGEST_KEY = 64;

/** Answers the fields as they are stored, or throws why they cannot be. */
export function validateAgentDraft(agentKey: string, draft: AgentDraft): AgentFields {
  const { description, systemPrompt, enabledMcps = [], role = null, model = null, runtime = null } = draft;
  if (!/^[a-z0-9]+(-[a-z0-9]+)*$/.test(agentKey) || agentKey.length > LONGEST_KEY) {
    throw new AgentOverrideError('invalid_key', `"${agentKey}" cannot be the key of an agent.`);
  }
  if (description.trim() === '') {
    throw new AgentOverrideError('empty_description', 'An agent needs a description.');
  }
  const tools = draft.tools.filter(isCliTool);
  if (tools.length < draft.tools.length) {
    const reason = `An agent may use only these tools: ${CLI_TOOLS.join(', ')}.`;
    throw new AgentOverrideError('forbidden_tool', reason);
  }
  if (tools.length === 0) throw new AgentOverrideError('empty_tools', 'An agent needs at least one tool.');
  const refused = enabledMcps.find((server) => !isGrantableMcpServer(server));
  if (refused !== undefined) {
    throw new AgentOverrideError('invalid_mcp', `An agent cannot be given the tool server "${refused}".`);
  }
  checkPrompt(systemPrompt);
  if (runtime !== null && !isWorkflowLaunchableRuntime(runtime)) {
    throw new AgentOverrideError('invalid_runtime', `No agent can be started on "${runtime}".`);
  }
  if (model !== null && !isAgentModelAlias(model)) {
    throw new AgentOverrideError('invalid_model', `"${model}" is no Claude model.`);
  }
  if (model !== null && (runtime === null || !RUNTIME_CAPABILITIES[runtime].hasModelAliases)) {
    throw new AgentOverrideError('invalid_model', 'A Claude model needs a Claude runtime beside it.');
  }
  return {
    role,
    description,
    systemPrompt: ensureResultSection(systemPrompt),
    tools,
    enabledMcps,
    model,
    runtime,
    providerModel: draft.providerModel ?? draft.codexModel ?? null,
  };
}

function checkPrompt(prompt: string): void {
  if (/halvoran_[\w*]/.test(prompt)) {
    const reason = 'An agent hands back text; the tools named halvoran_… are for whoever calls it.';
    throw new AgentOverrideError('forbidden_writer_call', reason);
  }
  const { frontmatter } = parseMarkdownFrontmatter(prompt.trimStart());
  if (Object.keys(frontmatter).length > 0) {
    const reason =
      'The prompt begins with front matter; name, description and tools have fields of their own.';
    throw new AgentOverrideError('frontmatter_in_body', reason);
  }
}
