/*
 * Builds the actions a session offers: opening tabs beside it, running a project's script, moving
 * between diff and chat, and changing the session as a whole. Labels, icons and the choice of
 * entries are fixed from the session passed in, so a list has to be built again when that session
 * changes. A new tab goes through openNew, which creates the panel and then goes to it. Rename,
 * tools and restore only set openDialog and change nothing themselves.
 */
import {
  Eraser,
  MessageSquarePlus,
  PenLine,
  Play,
  ShieldCheck,
  Square,
  SquareTerminal,
  Star,
  StarOff,
  Trash2,
} from 'lucide-react';
import type { ToolPanel } from '../../../shared/types/panels';
import type { ListedProject } from '../../../shared/types/project';
import type { Session } from '../../../shared/types/session';
import type { Action } from '../actions/action';
import { openChat } from '../chat/sending';
import { requests } from '../data/requests';
import { Value } from '../data/store';
import { goTo } from '../frame/journey';
import { attempt } from '../overlays/toastMessages';
import { orderActions } from './ownOrder';
import { hasAgentAtWork } from './railGroups';
import { dismissSession, stopSession, toggleFavourite } from './sessionChanges';
import { CHAT_TAB } from './useChats';

/** What the person is about to change in a dialog. */
export const openDialog = new Value<{ kind: 'rename' | 'tools' | 'restore'; sessionId: string } | undefined>(
  undefined,
);

/** What can be opened beside the tabs of a session. */
export const tabActions = (session: Session): Action[] => [
  {
    id: 'session.addChat',
    label: 'New chat in this session',
    keys: 'addClaudePanel',
    icon: MessageSquarePlus,
    run: () => openNew(session, () => openChat(session.id)),
  },
  {
    id: 'session.addTerminal',
    label: 'New terminal',
    keys: 'addTerminal',
    icon: SquareTerminal,
    run: () =>
      openNew(session, () =>
        requests.panels.create({
          sessionId: session.id,
          type: 'terminal',
          initialState: { cwd: session.worktreePath },
        }),
      ),
  },
];

/** Shows the session's work at work. One script runs in the whole application. */
export function runScriptAction(session: Session, { id, name, run_script }: ListedProject): Action {
  return {
    id: 'session.runScript',
    label: isInCheckout(session)
      ? `Run ${name} as it is in its own folder`
      : `Run ${name} with this session's work`,
    icon: Play,
    // A script of nothing but spaces counts as none, because trim leaves an empty string, which is
    // falsy. Undefined as the answer means that nothing stands in the way.
    disabledBecause: () =>
      run_script?.trim() ? undefined : 'It has no run script yet. Settings have a place for it.',
    run: () =>
      attempt(async () => {
        // The place to go to comes from the answer and not from the session passed in, so the
        // person lands on the tab that was reported for the script.
        const { sessionId, id: tab } = await requests.projects.runScript(id, session.id);
        goTo({ view: 'session', item: sessionId, tab });
      }),
  };
}

const isInCheckout = ({ isMainRepo, inPlace }: Session): boolean => isMainRepo || inPlace;

/**
 * The panel has to exist before its id can name a tab, so open is awaited first. If it rejects,
 * goTo is not reached and the person stays where they are.
 */
const openNew = ({ id: item }: Session, open: () => Promise<ToolPanel>) =>
  attempt(async () => goTo({ view: 'session', item, tab: (await open()).id }));

export const DIFF_TAB = 'diff';

export const reviewAction = ({ id: item }: Session): Action => ({
  id: 'session.review',
  label: 'Review and land',
  keys: 'mod+shift+l',
  run: () => goTo({ view: 'session', item, tab: DIFF_TAB }),
});

/** From what the agent has changed to what it says about it. */
export const chatAction = ({ id: item }: Session): Action => ({
  id: 'session.chat',
  label: 'Back to the chat',
  keys: 'b',
  // CHAT_TAB is no panel's id. useSessionTabs swaps it for the chat that is active, or else the
  // first one.
  run: () => goTo({ view: 'session', item, tab: CHAT_TAB }),
});

/** What can be done with a session as a whole. */
export function sessionActions(session: Session): Action[] {
  const { id: sessionId, isFavorite, isMainRepo } = session;
  // Entries that do not apply are left out, not disabled. A main repo session with no agent at
  // work gets rename, favourite, tools, restore and what orderActions adds, but neither stop nor
  // dismiss.
  return [
    {
      id: 'session.rename',
      label: 'Rename',
      icon: PenLine,
      run: () => openDialog.set({ kind: 'rename', sessionId }),
    },
    {
      id: 'session.favourite',
      label: isFavorite ? 'No longer keep it on top' : 'Keep it on top',
      icon: isFavorite ? StarOff : Star,
      run: () => toggleFavourite(session),
    },
    ...orderActions(session),
    {
      id: 'session.tools',
      label: 'Permission, tool servers, plugins',
      icon: ShieldCheck,
      run: () => openDialog.set({ kind: 'tools', sessionId }),
    },
    ...(hasAgentAtWork(session)
      ? [{ id: 'session.stop', label: 'Stop its agents', icon: Square, run: () => stopSession(session) }]
      : []),
    {
      id: 'session.restore',
      label: 'Undo what is not committed',
      icon: Eraser,
      run: () => openDialog.set({ kind: 'restore', sessionId }),
    },
    ...(isMainRepo
      ? []
      : [
          {
            id: 'session.dismiss',
            label: 'Dismiss session',
            icon: Trash2,
            // No dialog comes first, because dismissSession offers an undo in its toast and
            // deletes only when that toast settles.
            run: () => dismissSession(session),
          },
        ]),
  ];
}
