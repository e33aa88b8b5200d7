/** How the palette finds sessions: by their names, and by what was said in them. */
import { AGENT_PROVIDER_LABELS } from '../../../shared/agents/providers';
import type { Session } from '../../../shared/types/session';
import { soughtWords } from '../chat/Finder';
import { withoutMarkdown } from '../components/words';
import { mainProcess } from '../data/mainProcess';
import { Value } from '../data/store';
import { goBackTo, goTo, journey } from '../frame/journey';
import { type Finding, matching } from '../overlays/palette/findings';
import { isBusy, isUnread, markOf } from './railGroups';
import { currentSessions } from './sessionStore';

/** Those that wait for the person. */
export const askingSessions = new Value<ReadonlySet<string>>(new Set());

/** As one left it, unless its chat has something new. */
export function openSession(session: Session): void {
  const hasNews = askingSessions.get().has(session.id) || isUnread(session);
  (hasNews ? goTo : goBackTo)({ view: 'session', item: session.id });
}

const findingOf = (session: Session): Finding => {
  const isAsking = askingSessions.get().has(session.id);
  const agent = AGENT_PROVIDER_LABELS[session.agentProvider];
  return {
    id: session.id,
    mark: isAsking ? 'ask' : markOf(session),
    title: session.name,
    about: isAsking ? `${agent} needs you` : isBusy(session) ? `${agent} is at work` : agent,
    open: () => openSession(session),
  };
};

/** Those that wait come first, then the latest. Nobody looks for the one that is open, unless they name it. */
export function findByName(words: string): Finding[] {
  const open = journey.get().current?.item;
  const isAsking = ({ id }: Session) => Number(askingSessions.get().has(id));
  const sessions = currentSessions()
    .filter(({ id }) => words !== '' || id !== open)
    .sort(
      (first, second) =>
        isAsking(second) - isAsking(first) || second.lastActivity.localeCompare(first.lastActivity),
    );
  return matching(sessions, words, ({ name, worktreeName }) => `${name} ${worktreeName}`).map(findingOf);
}

/** Fewer letters stand in every conversation. */
const LEAST_LETTERS = 3;
/** Somebody who types on looks for something else. */
const TYPING_MS = 150;

export async function findByWords(words: string, signal: AbortSignal): Promise<Finding[]> {
  if (words.length < LEAST_LETTERS) return [];
  await new Promise((resolve) => setTimeout(resolve, TYPING_MS));
  if (signal.aborted) return [];
  const mentions = await mainProcess.sessions.findMentions.query({ words }, { signal });
  return mentions.flatMap(({ sessionId, panelId, excerpt }) => {
    const session = currentSessions().find(({ id }) => id === sessionId);
    if (!session) return [];
    const open = () => {
      soughtWords.set({ panelId, words });
      goTo({ view: 'session', item: sessionId, tab: panelId });
    };
    return { ...findingOf(session), id: `said:${panelId}`, about: `“${withoutMarkdown(excerpt)}”`, open };
  });
}
