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
}
