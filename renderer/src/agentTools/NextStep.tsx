import { useQuery } from '@tanstack/react-query';
import type { AgentProvider } from '../../../shared/agents/providers';
import { CopyLine } from '../components/basics/CopyLine';
import { AGENT_TOOLS, toolQuery } from './agentTools';
import { ClaudeSignIn } from './ClaudeSignIn';
import { HowToInstall } from './HowToInstall';
import type { ToolState } from './useToolState';

interface NextStepProps extends Pick<ToolState, 'step'> {
  provider: AgentProvider;
  /** The command that installs it stands there at once. */
  isOpen?: boolean;
}

/** What the person has to do before the agent can work. */
export function NextStep({ provider, step, isOpen }: NextStepProps) {
  const { data: tool } = useQuery(toolQuery(provider));
  if (step === 'install') return <HowToInstall provider={provider} isOpen={isOpen} />;
  if (step !== 'signIn') return null;
  return provider === 'claude' ? (
    <ClaudeSignIn />
  ) : (
    <CopyLine
      text={AGENT_TOOLS[provider].signIn(tool?.runtime.path ?? '')}
      label="Copy the command that signs in"
    />
  );
}
