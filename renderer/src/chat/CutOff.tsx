/*
 * Offers to go on in a chat whose session was cut off, by sending the fixed GO_ON message to that
 * chat's panel. Nothing is drawn for other sessions, or once another chat of the same session has
 * a later activity time.
 */
import type { ToolPanel } from '../../../shared/types/panels';
import { CUT_OFF, type Session } from '../../../shared/types/session';
import { Button } from '../components/basics/Button';
import { Mark } from '../components/basics/Mark';
import { attempt } from '../overlays/toastMessages';
import { isCutOff } from '../sessions/railGroups';
import { useChats } from '../sessions/useChats';
import { GO_ON, sendToChat } from './sending';

interface CutOffProps {
  session: Session;
  panel: ToolPanel;
  onSend: () => void;
}

/** In the chat whose agent was at work when the program ended: the way on. */
export function CutOff({ session, panel, onSend }: CutOffProps) {
  const { chats } = useChats(session.id);
  // The comparison is strict, so a panel found among the chats does not hide its own offer.
  if (!isCutOff(session) || chats.some((chat) => lastActivityOf(chat) > lastActivityOf(panel))) return null;
  const goOn = () => {
    onSend();
    void attempt(() => sendToChat(panel.id, GO_ON));
  };
  return (
    <div className="way-on">
      <Mark kind="pause" label="Cut off" />
      <span className="grow">{CUT_OFF}</span>
      <Button isSmall onClick={goOn}>
        Go on
      </Button>
    </div>
  );
}

/**
 * Times are compared as text, which orders them rightly only while they share one format that
 * sorts by time.
 */
const lastActivityOf = ({ state }: ToolPanel): string => String(state.customState.lastActivityTime ?? '');
