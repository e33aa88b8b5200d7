import type { ArchiveProgress } from '../../../../../shared/types/archiveProgress';
import type { ChatMention, TranscriptPage, WaitForPerson } from '../../../../../shared/types/conversation';
import type { DisplayOrder } from '../../../../../shared/types/project';
import type { RequestEnvelope } from '../../../../../shared/types/requestEnvelope';
import type { Session } from '../../../../../shared/types/session';
import type { SessionStatistics, SessionTokens } from '../../../../../shared/types/sessionStatistics';
import type { QuickSessionRow, SessionSummaryView } from '../../../../../shared/types/sessionSummary';
import type { DbSession } from '../../../database';

type Answer<Data = undefined> = Promise<RequestEnvelope<Data>>;

interface OfSession {
  sessionId: string;
}

/** What the page reads of sessions, and the small things that it changes on them. */
export interface SessionOps {
  getAll(): Answer<Session[]>;
  get(request: OfSession): Answer<Session>;
  /** Has a summary written in the background when there is something new to sum up, unless `catchUp` is false. */
  getSummary(request: OfSession & { catchUp?: boolean }): Answer<SessionSummaryView>;
  /** Of one project or, without one, of all. */
  listQuick(request: { projectId?: number }): Answer<QuickSessionRow[]>;
  getStatistics(request: OfSession): Answer<SessionStatistics>;
  /** Only the tokens of its statistics, for which git need not count anything. */
  getTokens(request: OfSession): Answer<SessionTokens>;
  /** The newest page of a chat or, with `before`, the one that ends there. */
  getTranscript(request: { panelId: string; before?: number }): Answer<TranscriptPage>;
  /** The places of the chat where these words were said, oldest first. */
  findInTranscript(request: { panelId: string; words: string }): Answer<number[]>;
  /** In which of the latest chats these words were said. */
  findMentions(request: { words: string }): Answer<ChatMention[]>;
  /** When the agents of its chats waited for a person, and have got an answer. */
  getWaits(request: OfSession): Answer<WaitForPerson[]>;
  /** What its agents have left running, such as a server. */
  getBackgroundCommands(request: OfSession): Answer<string[]>;
  getArchiveProgress(): Answer<ArchiveProgress>;
  markViewed(request: OfSession): Answer;
  /** Waves the agent's question away. It stays away until the agent asks another one. */
  dismissAsk(request: OfSession): Answer;
  rename(request: OfSession & { newName: string }): Answer<DbSession>;
  toggleFavorite(request: OfSession): Answer<{ isFavorite: boolean }>;
  updateAgentPermissionMode(request: OfSession & { mode: string }): Answer;
  /** An empty list lets every server load. */
  updateSessionMcps(request: OfSession & { disabledMcpServers: string[] }): Answer;
  updateSessionPlugins(request: OfSession & { enabledPlugins: string[] }): Answer;
  reorder(request: { sessionOrders: DisplayOrder<string>[] }): Answer;
}

declare module '../context' {
  interface RpcContext {
    sessionOps?: SessionOps;
  }
}
