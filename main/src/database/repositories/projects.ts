/*
 * Keeps the projects: creates them with their board, reads them in the user's order, updates
 * chosen columns, and deletes or reorders them. Creation and reordering run in transactions, so a
 * failure halfway leaves the table as it was. The statements with fixed SQL are set up once beside
 * their functions, while an update builds its SQL from the columns it is given.
 */
import type { DisplayOrder, Project, ProjectUpdate } from '../../../../shared/types/project';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { givenColumns } from '../givenColumns';
import { statement } from '../statement';
import { seedDefaultBoard } from './defaultBoard';

export type { Project } from '../../../../shared/types/project';

/**
 * An update can write these columns and 'active'. A new setting has to be added here as well, or
 * updateProject passes over it.
 */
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
] as const satisfies readonly (keyof ProjectUpdate)[];

/**
 * A new project goes last: with orders 0 and 5 it gets 6, and in an empty table -1 + 1 gives 0.
 */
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
    // The order of the arguments must match the column list above. `||` rather than `??` turns
    // empty strings into null too.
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
  // Without this return, a change with no known column would still set updated_at. Either way an
  // unknown id gives undefined.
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
  // Counts rows of projects alone, so it is 1 or 0 however many sessions went along.
  return removeProject(db).run(id).changes > 0;
}

const moveProject = statement<[displayOrder: number, id: number]>(
  'UPDATE projects SET display_order = ?, updated_at = CURRENT_TIMESTAMP WHERE id = ?',
);

/**
 * Projects that are not in the list keep their number. Where two then share one, getAllProjects
 * puts the lower id first.
 */
export function reorderProjects(db: DatabaseLike, order: readonly DisplayOrder<number>[]): void {
  db.transaction(() => {
    for (const { id, displayOrder } of order) moveProject(db).run(displayOrder, id);
  })();
}
