import type { EffortLevel } from '../agents/effort';
import type { AgentProvider } from '../agents/providers';
import type { PrototypeType } from '../types/artifacts';
import type { IdeaAttachment } from '../types/backlog';
import type { BugReportPreview, BugReportResult, BugReportSubmission } from '../types/bugReport';
import type {
  ChatMessage,
  ChatPrompt,
  FastModeStateNotice,
  InteractiveResumeState,
  MessageDelivery,
  QueuedInput,
} from '../types/conversation';
import type { IdeaSession, OpenIdeaSessionRequest } from '../types/ideaSession';
import type { ModelCatalog } from '../types/modelCatalog';
import type { ToolDetection } from '../types/onboardingDetection';
import type { CreatePanelRequest, PanelChanges, ToolPanel } from '../types/panels';
import type {
  DisplayOrder,
  ListedProject,
  NewProject,
  NewProjectAnswer,
  Project,
  ProjectBranch,
  ProjectUpdate,
} from '../types/project';
import type { QuickSession, QuickSessionRequest } from '../types/quickSession';
import type { RequestEnvelope } from '../types/requestEnvelope';
import type { Session, SessionLogEntry } from '../types/session';
import type { UnifiedMessage } from '../types/unifiedMessage';
import type { UpdateCheck } from '../types/updater';
import type { VersionInfo } from '../types/versionInfo';

export interface PageLogLine {
  level: 'log' | 'info' | 'warn' | 'error' | 'debug';
  args: string[];
  source: string;
}

export interface FileDialogOptions {
  title?: string;
  /** Where the dialog starts. */
  defaultPath?: string;
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'dontAddToRecent')[];
}

/** Ids of projects travel as numbers; where the page only has their text, that serves as well. */
type ProjectId = number | string;

type Answer<Data = undefined> = Promise<RequestEnvelope<Data>>;

/** What a request channel takes and answers. The line comes with the channel's handler. */
export interface Requests {
  'console:log': (line: PageLogLine) => Promise<void>;
  'halvoran:approveRun': () => Answer;

  'projects:create': (project: NewProject) => Promise<NewProjectAnswer>;
  'projects:get-all': () => Answer<ListedProject[]>;
  'projects:update': (projectId: ProjectId, changes: ProjectUpdate) => Answer<Project>;
  'projects:reorder': (order: DisplayOrder<number>[]) => Answer;
  /** Its sessions go with it, and their worktrees. What is in the repository stays. */
  'projects:delete': (projectId: ProjectId) => Answer;
  /** "main" where no branch is checked out. */
  'projects:detect-branch': (path: string) => Answer<string>;
  'projects:list-branches': (projectId: ProjectId) => Answer<ProjectBranch[]>;
  'projects:get-running-script': () => Answer<number | null>;
  /** In the session's worktree or else in the project's own checkout. Answers the tab that shows what it prints. */
  'projects:run-script': (projectId: ProjectId, sessionId?: string) => Answer<ToolPanel>;
  /** Without a project, whichever script runs. */
  'projects:stop-script': (projectId?: ProjectId) => Answer;
  'projects:refresh-git-status': (project: { projectId: ProjectId }) => Answer;

  /** A session in a worktree of its own, ready for its first message. */
  'sessions:create-quick': (request: QuickSessionRequest) => Answer<QuickSession>;
  /** The idea's one session, made on the first visit. */
  'sessions:open-idea-session': (request: OpenIdeaSessionRequest) => Answer<IdeaSession>;
  /** Says something to the session's first chat. */
  'sessions:input': (sessionId: string, text: string) => Answer<MessageDelivery>;
  /** Ends the agents in it. */
  'sessions:stop': (sessionId: string) => Answer;
  /** Puts it away for good. Its worktree goes in the background, its branch stays. */
  'sessions:delete': (sessionId: string) => Answer;
  /** The one session in the project's own checkout. */
  'sessions:get-or-create-main-repo': (projectId: ProjectId) => Answer<Session>;
  /** Of the given chat, or of the session's first one. */
  'sessions:get-interactive-resume-state': (
    sessionId: string,
    panelId?: string,
  ) => Answer<InteractiveResumeState>;
  /**
   * Opens the terminal of a chat where its agent left off. `isOffAcknowledged` says that the user wants it although
   * they have switched the agent off.
   */
  'sessions:resume-interactive': (sessionId: string, panelId?: string, isOffAcknowledged?: boolean) => Answer;
  /** Answers where the files lie. Rejects when they cannot be written, as the next one does. */
  'sessions:save-images': (
    ownerId: string,
    images: { name: string; type: string; dataUrl: string }[],
  ) => Promise<string[]>;
  'sessions:save-large-text': (ownerId: string, text: string) => Promise<string>;
  'sessions:get-logs': (sessionId: string) => Answer<readonly SessionLogEntry[]>;

  'panels:create': (panel: CreatePanelRequest) => Answer<ToolPanel>;
  'panels:update': (panelId: string, changes: PanelChanges) => Answer;
  /** Ends what runs in it, too. */
  'panels:delete': (panelId: string) => Answer;
  /** In the order in which they were opened. */
  'panels:list': (sessionId: string) => Answer<ToolPanel[]>;
  'panels:set-active': (sessionId: string, panelId: string | null) => Answer;
  /** For a panel that is shown: starts the shell of a terminal. Rejects when that fails. */
  'panels:initialize': (panelId: string, options?: { cwd?: string }) => Promise<true>;
  /** Whether what belongs behind it runs. */
  'panels:checkInitialized': (panelId: string) => Promise<boolean>;
  /** The user has seen what the chat's agent did. */
  'panels:clearUnviewedContent': (panelId: string) => Answer;

  /**
   * Says something to the agent of a chat. During a turn the message waits under `pendingId`, the page's own id of
   * it. `model` and `fastMode` count for this turn only.
   */
  'panels:continue': (
    panelId: string,
    text: string,
    model?: string,
    fastMode?: boolean,
    pendingId?: string,
  ) => Answer<MessageDelivery>;
  /** Somebody has begun to write to the agent of a chat. It may start meanwhile. */
  'panels:prepare': (panelId: string) => Answer;
  /** Keeps a message until the turn is over. */
  'panels:queue-input': (panelId: string, id: string, text: string) => Answer<MessageDelivery>;
  'panels:list-queued-input': (panelId: string) => Answer<QueuedInput[]>;
  /** Takes a message back. False when it is no longer waiting. */
  'panels:dequeue-input': (panelId: string, id: string) => Answer<{ dequeued: boolean }>;

  'panels:get-conversation-messages': (panelId: string) => Answer<ChatMessage[]>;
  'panels:get-json-messages': (panelId: string) => Answer<UnifiedMessage[]>;
  'panels:get-prompts': (panelId: string) => Answer<ChatPrompt[]>;

  /** "auto" leaves the choice to the agent. */
  'claude-panels:get-model': (panelId: string) => Answer<string>;
  'claude-panels:set-model': (panelId: string, model: string) => Answer;
  'claude-panels:get-fast-mode': (panelId: string) => Answer<boolean>;
  'claude-panels:set-fast-mode': (panelId: string, fastMode: boolean) => Answer;
  /** What the agent last said about it. */
  'claude-panels:get-fast-mode-state': (panelId: string) => Answer<FastModeStateNotice | null>;
  /** Null leaves it to the agent. */
  'claude-panels:get-effort': (panelId: string) => Answer<EffortLevel | null>;
  'claude-panels:set-effort': (panelId: string, effort: EffortLevel | null) => Answer;

  /** Quits as the user would, and starts anew. */
  'app:relaunch': () => Answer;
  'version:get-info': () => Answer<VersionInfo>;
  'updater:check': () => Answer<UpdateCheck>;
  /** Answers when the download begins. */
  'updater:download': () => Answer;
  'updater:install': () => Answer;
  /** Null when the user chose nothing. */
  'dialog:open-file': (options?: FileDialogOptions) => Answer<string | null>;
  'dialog:open-directory': (options?: FileDialogOptions) => Answer<string | null>;
  'ui-state:get-expanded': () => Answer<{ expandedProjects: number[] }>;
  'ui-state:save-expanded': (projectIds: number[]) => Answer;
  'models:get-catalog': (provider: AgentProvider) => Answer<ModelCatalog>;
  'providers:detect': (provider: AgentProvider) => Answer<ToolDetection>;
  'claude:detect': () => Answer<ToolDetection>;
  'codex:detect': () => Answer<ToolDetection>;
  /** Answers where the files lie. Rejects when they cannot be written. */
  'ideas:save-attachments': (
    ownerKey: string,
    files: { name: string; dataUrl: string; type: string }[],
  ) => Promise<IdeaAttachment[]>;

  /** With `committed`, only what was kept in the project. */
  'artifacts:load-html': (request: {
    runId: string;
    atype: PrototypeType;
    committed?: boolean;
  }) => Answer<{ html: string }>;

  /** Answers the address at which the run's prototype can be tried out. */
  'design:proto-server:ensure': (runId: string) => Answer<string>;
  /** Answers whether there was anything to stop. */
  'design:proto-server:stop': (runId: string) => Answer<boolean>;
  /** Takes the document of a prototype as it looks now and answers where it can be commented on. */
  'design:proto-server:host-comment': (runId: string, html: string) => Answer<string>;

  'bugReport:getPreview': () => Answer<BugReportPreview>;
  /** Takes the id of a run or of a session. */
  'bugReport:resolveRun': (
    id: string,
  ) => Answer<{ runId: string | null; sessionId: string | null; flowName: string | null }>;
  'bugReport:submit': (report: BugReportSubmission) => Answer<BugReportResult>;
}
