import './agentTools.css';
import type { AgentProvider } from '../../../shared/agents/providers';
import { CopyLine } from '../components/basics/CopyLine';
import { AGENT_TOOLS } from './agentTools';

/** The command that installs a tool, out of the way until somebody asks for it. */
export function HowToInstall({ provider, isOpen }: { provider: AgentProvider; isOpen?: boolean }) {
  const { name, install } = AGENT_TOOLS[provider];
  return (
    <details className="how-to" open={isOpen}>
      <summary>How to install {name}</summary>
      <p>Run this in a terminal, then look again.</p>
      <CopyLine text={install} label="Copy the command" />
    </details>
  );
}
