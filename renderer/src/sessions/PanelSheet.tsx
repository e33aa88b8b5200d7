/*
 * Chooses the sheet for a panel of a session. Terminals and logs go to their own sheets at once;
 * what remains is a chat, which an agent may hold either in its terminal or as messages. Both
 * kinds of chat get the same head.
 */
import type { ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { ActionButton } from '../actions/ActionButton';
import { Chat } from '../chat/Chat';
import { isTerminalChat } from '../chat/panelState';
import { Sheet } from '../frame/Sheet';
import { ActionMenu } from '../overlays/ActionMenu';
import { HowToLeave } from '../terminals/HowToLeave';
import { LogsSheet } from '../terminals/LogsSheet';
import { AgentTerminalSheet, TerminalSheet } from '../terminals/laterSheets';
import { GitFacts } from './GitFacts';
import { SessionHead } from './SessionHead';
import { reviewAction, sessionActions } from './sessionActions';

/** A chat, a terminal or a log of a session. */
export function PanelSheet({ session, panel }: { session: Session; panel: ToolPanel }) {
  if (panel.type === 'terminal') return <TerminalSheet session={session} panel={panel} />;
  if (panel.type === 'logs') return <LogsSheet session={session} panel={panel} />;
  // Depends on the session as well as the panel, and decides twice: whether the head explains how
  // to leave, and which sheet is drawn.
  const isTerminal = isTerminalChat(panel, session);
  // Built once and handed over as a prop, so the two sheets cannot drift apart in their actions.
  const head = (
    <SessionHead session={session}>
      {isTerminal && <HowToLeave />}
      <GitFacts sessionId={session.id} />
      <ActionButton action={reviewAction(session)} isSmall />
      <ActionMenu label="More" actions={sessionActions(session)} />
    </SessionHead>
  );
  return isTerminal ? (
    <AgentTerminalSheet session={session} panel={panel} head={head} />
  ) : (
    <Sheet head={head}>
      <Chat session={session} panel={panel} />
    </Sheet>
  );
}
