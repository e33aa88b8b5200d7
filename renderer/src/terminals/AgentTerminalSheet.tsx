import { type ReactNode, useMemo } from 'react';
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { Sheet } from '../frame/Sheet';
import { TerminalScreen } from './TerminalScreen';
import { agentTerminalOf } from './terminalSource';

interface AgentTerminalProps {
  session: Session;
  panel: ToolPanel;
  head: ReactNode;
}

/** An agent in its own terminal. */
export function AgentTerminalSheet({ session, panel, head }: AgentTerminalProps) {
  const source = useMemo(() => agentTerminalOf(panel.id), [panel.id]);
  return (
    <Sheet head={head}>
      <TerminalScreen label={AGENT_PROVIDER_LABELS[session.agentProvider]} source={source} />
    </Sheet>
  );
}
