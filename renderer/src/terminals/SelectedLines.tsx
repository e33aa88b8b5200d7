/*
 * Offers to quote marked lines in the draft of the session's chat. The strip appears only when the
 * text is more than white space and there is a chat that does not itself run in a terminal. Asking
 * appends the quote to the draft and goes to that chat, and sends nothing.
 */
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import { ActionButton } from '../actions/ActionButton';
import type { Action } from '../actions/action';
import { useActions } from '../actions/keyboard';
import { isTerminalChat } from '../chat/panelState';
import { draftKeyOf } from '../chat/sending';
import { counted } from '../components/words';
import { draftOf } from '../data/useDraft';
import { goTo } from '../frame/journey';
import { useChats } from '../sessions/useChats';

/** What the person has marked in a terminal or a log can go to the agent, with a question of their own. */
export function SelectedLines({ session, text }: { session: Session; text: string }) {
  const { chat } = useChats(session.id);
  const lines = text.trim().split('\n');
  return (
    text.trim() !== '' &&
    chat &&
    !isTerminalChat(chat, session) && (
      <div className="strip mine" role="group" aria-label="Selected lines">
        <span className="grow">{counted(lines.length, 'line')} selected</span>
        <AskButton
          action={{
            id: 'terminal.ask',
            label: `Ask ${AGENT_PROVIDER_LABELS[session.agentProvider]} about it`,
            keys: 'mod+shift+a',
            run: () => {
              // The empty last item ends the quote with a line break, so the question can be typed
              // below the closing fence.
              const quote = ['```', ...lines, '```', ''].join('\n');
              draftOf(draftKeyOf(chat.id)).update((begun) =>
                [begun.trim(), quote].filter(Boolean).join('\n\n'),
              );
              // The quote is in the draft by now, so the marking can go.
              getSelection()?.removeAllRanges();
              goTo({ view: 'session', item: session.id, tab: chat.id });
            },
          }}
        />
      </div>
    )
  );
}

/**
 * A component of its own because hooks cannot be called conditionally: the shortcut exists only as
 * long as the strip is shown.
 */
function AskButton({ action }: { action: Action }) {
  useActions([action]);
  return <ActionButton action={action} isSmall />;
}
