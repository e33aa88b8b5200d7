import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';

/** Whether the chat's agent is in a turn. */
export const isAtWork = ({ state }: ToolPanel): boolean =>
  state.customState.panelStatus === 'running' || state.customState.panelStatus === 'waiting';

/** Whether the chat is the agent's own terminal, and not a conversation. */
export const isTerminalChat = (panel: ToolPanel, session: Session): boolean =>
  (panel.substrate ?? session.substrate) === 'interactive';

interface ContextUsage {
  percent: number;
  /** "118k of 200k tokens" */
  exactly: string;
}

/** How full the agent's memory is, from the words in which the application keeps it: "118k/200k tokens (59%)". */
export function contextUsage({ state }: ToolPanel): ContextUsage | undefined {
  const [, used, whole, percent] =
    /^(\S+)\/(\S+) tokens \((\d+)%\)$/.exec(String(state.customState.contextUsage)) ?? [];
  return percent ? { percent: Number(percent), exactly: `${used} of ${whole} tokens` } : undefined;
}
