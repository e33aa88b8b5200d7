/*
 * Shows a folded section with the command that installs one agent's tool, ready to copy. The
 * command comes from the tool's entry in AGENT_TOOLS, which is handed the data directory from the
 * version query; only the Codex command makes use of it.
 */
import './agentTools.css';
import { useQuery } from '@tanstack/react-query';
import type { AgentProvider } from '../../../shared/agents/providers';
import { CopyLine } from '../components/basics/CopyLine';
import { versionQuery } from '../updates/versionQuery';
import { AGENT_TOOLS } from './agentTools';

/** The command that installs a tool, out of the way until somebody asks for it. */
export function HowToInstall({ provider, isOpen }: { provider: AgentProvider; isOpen?: boolean }) {
  const { name, install } = AGENT_TOOLS[provider];
  const { data: program } = useQuery(versionQuery);
  return (
    <details className="how-to" open={isOpen}>
      <summary>How to install {name}</summary>
      <p>Run this in a terminal, then look again.</p>
      <CopyLine text={install(program?.dataDirectory ?? '')} label="Copy the command" />
    </details>
  );
}
