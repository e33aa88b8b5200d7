import { useQueries } from '@tanstack/react-query';
import { RefreshCw } from 'lucide-react';
import { AGENT_PROVIDERS, type AgentProvider } from '../../../shared/agents/providers';
import { AGENT_TOOLS, lookAgain, toolQuery } from '../agentTools/agentTools';
import { NextStep } from '../agentTools/NextStep';
import { useToolState } from '../agentTools/useToolState';
import { Button } from '../components/basics/Button';
import { Mark } from '../components/basics/Mark';
import { classes } from '../components/classes';
import { attempt } from '../overlays/toastMessages';
import { Step } from './Step';
import { useHasAgent } from './useHasAgent';

export function AgentsStep() {
  const hasAgent = useHasAgent();
  const answers = useQueries({ queries: AGENT_PROVIDERS.map(toolQuery) });
  // Those that this version cannot look for are offered once it can.
  const offered = AGENT_PROVIDERS.filter((_, index) => !answers[index]?.error);
  return (
    <Step mark={hasAgent ? 'done' : 'ask'} title="Agents" note="one is enough">
      {offered.map((provider, index) => (
        <AgentLine key={provider} provider={provider} isAdvised={!hasAgent && index === 0} />
      ))}
      {!hasAgent && (
        <Button isSmall icon={RefreshCw} onClick={() => attempt(lookAgain)}>
          Look again
        </Button>
      )}
    </Step>
  );
}

function AgentLine({ provider, isAdvised }: { provider: AgentProvider; isAdvised: boolean }) {
  const { mark, markLabel, version, note, step } = useToolState(provider);
  const { name } = AGENT_TOOLS[provider];
  return (
    <div className={classes('agent-line', step === 'install' && 'off')}>
      <Mark kind={mark} label={markLabel} />
      <div className="grow">
        <b>{name}</b> <span className="dim">{version}</span>
        <NextStep provider={provider} step={step} isOpen={isAdvised} />
      </div>
      <span className="dim">{note}</span>
    </div>
  );
}
