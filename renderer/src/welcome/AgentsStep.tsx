/*
 * Shows the agents on offer with the state of their tools. A single agent is enough to mark the
 * step as done, and with it both the advice and the button to look again disappear.
 */
import { RefreshCw } from 'lucide-react';
import type { AgentProvider } from '../../../shared/agents/providers';
import { AGENT_TOOLS, lookAgain } from '../agentTools/agentTools';
import { NextStep } from '../agentTools/NextStep';
import { useToolState } from '../agentTools/useToolState';
import { Button } from '../components/basics/Button';
import { Mark } from '../components/basics/Mark';
import { classes } from '../components/classes';
import { attempt } from '../overlays/toastMessages';
import { Step } from './Step';
import { useHasAgent, useOfferedAgents } from './useHasAgent';

/**
 * While no agent is there, only the first one offered is advised, which opens its next step; the
 * others start closed.
 */
export function AgentsStep() {
  const hasAgent = useHasAgent();
  const offered = useOfferedAgents();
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

/**
 * The tool state supplies everything but the name. A line whose next step is 'install' gets the
 * class "off", even if it is the advised one.
 */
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
