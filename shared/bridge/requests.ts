import type { ChatMessage, ChatPrompt, InteractiveResumeState } from '../types/conversation';
import type { ToolPanel } from '../types/panels';
import type {
  DisplayOrder,
  ListedProject,
  NewProject,
  Project,
  ProjectBranch,
  ProjectUpdate,
} from '../types/project';
import type { RequestEnvelope } from '../types/requestEnvelope';
import type { Session, SessionLogEntry } from '../types/session';
import type { UnifiedMessage } from '../types/unifiedMessage';

export interface PageLogLine {
  level: 'log' | 'info' | 'warn' | 'error' | 'debug';
  args: string[];
  source: string;
}

/** Ids of projects travel as numbers; where the page only has their text, that serves as well. */
type ProjectId = number | string;

type Answer<Data = undefined> = Promise<RequestEnvelope<Data>>;

/** What a request channel takes and answers. The line comes with the channel's handler. */
export interface Requests {
  'console:log': (line: PageLogLine) => Promise<void>;
  'halvoran:approveRun': () => Answer;

  'projects:create': (project: NewProject) => Answer<Project>;
  'projects:get-all': () => Answer<ListedProject[]>;
  'projects:update': (projectId: ProjectId, changes: ProjectUpdate) => Answer<Project>;
  'projects:reorder': (order: DisplayOrder<number>[]) => Answer;
  /** Its sessions go with it, and their worktrees. What is in the repository stays. */
  'projects:delete': (projectId: ProjectId) => Answer;
  /** "main" where no branch is checked out. */
  'projects:detect-branch': (path: string) => Answer<string>;
  'projects:list-branches': (projectId: ProjectId) => Answer<ProjectBranch[]>;
  'projects:get-running-script': () => Answer<number | null>;
  /** Answers the tab that shows what the script prints. */
  'projects:run-script': (projectId: ProjectId) => Answer<ToolPanel>;
  /** Without a project, whichever script runs. */
  'projects:stop-script': (projectId?: ProjectId) => Answer;
  'projects:refresh-git-status': (project: { projectId: ProjectId }) => Answer;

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
  /** Answers where the files lie. Rejects when they cannot be written, as the next one does. */
  'sessions:save-images': (
    ownerId: string,
    images: { name: string; type: string; dataUrl: string }[],
  ) => Promise<string[]>;
  'sessions:save-large-text': (ownerId: string, text: string) => Promise<string>;
  'sessions:get-logs': (sessionId: string) => Answer<readonly SessionLogEntry[]>;

  'panels:get-conversation-messages': (panelId: string) => Answer<ChatMessage[]>;
  'panels:get-json-messages': (panelId: string) => Answer<UnifiedMessage[]>;
  'panels:get-prompts': (panelId: string) => Answer<ChatPrompt[]>;
}
