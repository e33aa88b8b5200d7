import type { DatabaseLike } from '../../../../shared/types/seams';
import type { SolutionThoroughness } from '../../../../shared/utils/thoroughness';
import { givenColumns } from '../givenColumns';
import { statement } from '../statement';
import { seedDefaultBoard } from './defaultBoard';

/** A row of `projects`. */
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

const UPDATABLE_COLUMNS = [
  'name',
  'path',
  'system_prompt',
  'run_script',
  'build_script',
  'default_permission_mode',
  'open_ide_command',
  'worktree_folder',
  'permission_trust',
  'solution_thoroughness',
] as const satisfies readonly (keyof Project)[];

export type ProjectUpdate = Partial<Pick<Project, (typeof UPDATABLE_COLUMNS)[number]> & { active: boolean }>;

const insertProject = statement<(string | null)[], Project>(`
  INSERT INTO projects (
    name, path, system_prompt, run_script, build_script, default_permission_mode, open_ide_command, display_order
  )
  VALUES (?, ?, ?, ?, ?, ?, ?, (SELECT COALESCE(MAX(display_order), -1) + 1 FROM projects))
  RETURNING *`);

/** The project comes with its board, or not at all. Fails when another project has the path. */
export function createProject(
  db: DatabaseLike,
  name: string,
  path: string,
  systemPrompt?: string | null,
  runScript?: string | null,
  buildScript?: string | null,
  defaultPermissionMode?: string | null,
  openIdeCommand?: string | null,
): Project {
  return db.transaction(() => {
    const project = insertProject(db).get(
      name,
      path,
      systemPrompt || null,
      runScript || null,
      buildScript || null,
      defaultPermissionMode || 'approve',
      openIdeCommand || null,
    );
    if (!project) throw new Error('Failed to create project');
    seedDefaultBoard(db, project.id);
    return project;
  })();
}

export function updateProject(db: DatabaseLike, id: number, changes: ProjectUpdate): Project | undefined {
  const { assignments, values } = givenColumns([...UPDATABLE_COLUMNS, 'active'], changes);
  if (assignments.length === 0) return getProject(db, id);
  return db
    .prepare<unknown[], Project>(
      `UPDATE projects SET ${assignments.join(', ')}, updated_at = CURRENT_TIMESTAMP WHERE id = ? RETURNING *`,
    )
    .get(...values, id);
}

const selectProject = statement<[id: number], Project>('SELECT * FROM projects WHERE id = ?');

export function getProject(db: DatabaseLike, id: number): Project | undefined {
  return selectProject(db).get(id);
}

const selectProjects = statement<[], Project>('SELECT * FROM projects ORDER BY display_order, id');

export function getAllProjects(db: DatabaseLike): Project[] {
  return selectProjects(db).all();
}

const removeProject = statement<[id: number]>('DELETE FROM projects WHERE id = ?');

/** Takes the project's sessions, backlog and everything else that hangs on it along. */
export function deleteProject(db: DatabaseLike, id: number): boolean {
  return removeProject(db).run(id).changes > 0;
}

export interface DisplayOrder<Id> {
  id: Id;
  displayOrder: number;
}

const moveProject = statement<[displayOrder: number, id: number]>(
  'UPDATE projects SET display_order = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?',
);

export function reorderProjects(db: DatabaseLike, order: readonly DisplayOrder<number>[]): void {
  db.transaction(() => {
    for (const { id, displayOrder } of order) moveProject(db).run(displayOrder, id);
  })();
}
