import type { SolutionThoroughness } from '../utils/thoroughness';
import type { RequestEnvelope } from './requestEnvelope';

/** A repository that the user has added, as it is stored. */
export interface Project {
  id: number;
  name: string;
  /** Absolute; no two projects share one. */
  path: string;
  system_prompt: string | null;
  run_script: string | null;
  build_script: string | null;
  /** What new sessions of the project start with. */
  default_permission_mode: string | null;
  open_ide_command: string | null;
  /** Where session worktrees go; null for the usual folder. */
  worktree_folder: string | null;
  display_order: number | null;
  /** Null until the user was asked; "trusted" is a yes. */
  permission_trust: string | null;
  solution_thoroughness: SolutionThoroughness | null;
  /** How many paid visual checks the project may spend; null for no limit. */
  visual_verify_budget_calls: number | null;
  default_host_id: string | null;
  active: 0 | 1;
  created_at: string;
  updated_at: string;
}

/** What the user may change of a project. */
export type ProjectUpdate = Partial<
  Pick<
    Project,
    | 'name'
    | 'path'
    | 'system_prompt'
    | 'run_script'
    | 'build_script'
    | 'default_permission_mode'
    | 'open_ide_command'
    | 'worktree_folder'
    | 'permission_trust'
    | 'solution_thoroughness'
  > & { active: boolean }
>;

export interface ListedProject extends Project {
  /** The repository has a history of its own, and is no fresh start. */
  established_repo: boolean;
  /** Nothing stands at its path any more. */
  is_gone: boolean;
}

export interface NewProject {
  name: string;
  /** Absolute. */
  path: string;
  systemPrompt?: string | null;
  runScript?: string | null;
  buildScript?: string | null;
  defaultPermissionMode?: string | null;
  openIdeCommand?: string | null;
  /** Makes a repository of a folder that is none. Without it such a folder is refused. */
  initGit?: boolean;
}

/** A folder that is no repository can become one, if the person wants that. */
export type NewProjectAnswer = RequestEnvelope<Project, 'not_a_repository'>;

/** One entry of a new order, for projects and sessions alike. */
export interface DisplayOrder<Id> {
  id: Id;
  displayOrder: number;
}

export interface ProjectBranch {
  name: string;
  /** Checked out in the project's own checkout. */
  isCurrent: boolean;
  /** Checked out in some worktree, the project's own checkout included. */
  hasWorktree: boolean;
}
