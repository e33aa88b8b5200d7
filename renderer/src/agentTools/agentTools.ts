import { queryOptions } from '@tanstack/react-query';
import type { AgentProvider } from '../../../shared/agents/providers';
import { CODEX_EXECUTABLE_VERSION } from '../../../shared/agents/toolVersions';
import type { ToolDetection } from '../../../shared/types/onboardingDetection';
import { queries } from '../data/mainProcess';
import { queryClient } from '../data/queryClient';
import { requests } from '../data/requests';
import { versionQuery } from '../updates/versionQuery';

interface AgentTool {
  /** What it is called where people get it. */
  name: string;
  /** The command that installs it, for a program with its files in this folder. */
  install: (dataDirectory: string) => string;
  /** The command that signs a person in, with the tool at this path. */
  signIn: (path: string) => string;
}

export const AGENT_TOOLS: Record<AgentProvider, AgentTool> = {
  claude: {
    name: 'Claude Code',
    install: () => 'npm install -g @anthropic-ai/claude-code',
    signIn: () => 'claude auth login',
  },
  codex: {
    name: 'Codex',
    // In a place of its own, so that people keep the version that they use elsewhere.
    install: (dataDirectory) =>
      `npm install --prefix "${dataDirectory}/codex" @openai/codex@${CODEX_EXECUTABLE_VERSION}`,
    signIn: (path) => `"${path}" login`,
  },
  omp: {
    name: 'OMP',
    install: () => 'npm install -g @oh-my-pi/pi-coding-agent@18.2.3 bun',
    signIn: () => 'omp',
  },
  pi: { name: 'Pi', install: () => 'npm install -g @earendil-works/pi-coding-agent', signIn: () => 'pi' },
};

/** Whether the tool is installed, and somebody signed in to it. Fails where it cannot be looked for. */
export const toolQuery = (provider: AgentProvider) =>
  queryOptions({
    queryKey: ['agentTool', provider],
    queryFn: async () => {
      const { isDemo } = await queryClient.ensureQueryData(versionQuery);
      return isDemo ? PLAYED : requests.providers.detect(provider);
    },
    staleTime: 60_000, // it starts the tool
  });

/** A demonstration plays every agent, whatever is installed. */
const PLAYED: ToolDetection = {
  state: 'detected',
  runtime: { found: true, path: null, version: null },
  account: { found: true },
};

/** With `refresh`, git is looked for where the person's shell finds programs now. */
export const gitQuery = queries.gitPrerequisite.detect.queryOptions({ refresh: false });

/** After the person has installed something. */
export async function lookAgain(): Promise<void> {
  // First, since it also forgets where programs were found before.
  const git = await queryClient.fetchQuery({
    ...queries.gitPrerequisite.detect.queryOptions({ refresh: true }),
    staleTime: 0,
  });
  queryClient.setQueryData(gitQuery.queryKey, git);
  await queryClient.invalidateQueries({ queryKey: ['agentTool'] });
}
