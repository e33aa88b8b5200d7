import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../statement';

/** Every column that names a place of a project, with the one that names the project. */
const COLUMNS = [
  ['projects', 'path', 'id'],
  ['projects', 'worktree_folder', 'id'],
  ['sessions', 'worktree_path', 'project_id'],
  ['workflow_runs', 'worktree_path', 'project_id'],
] as const;

const WORKSPACE = `source_json ->> '$.workspacePath'`;

const places = [
  ...COLUMNS.map(([table, column, project]) => ({
    read: readPlaces(`SELECT DISTINCT ${column} AS place FROM ${table} WHERE ${project} = ?`),
    move: movePlace(
      `UPDATE ${table} SET ${column} = @to WHERE ${project} = @projectId AND ${column} = @from`,
    ),
  })),
  // A tracker may live in the folder itself.
  {
    read: readPlaces(
      `SELECT ${WORKSPACE} AS place FROM tracker_connections WHERE project_id = ? AND provider = 'beads'`,
    ),
    move: movePlace(`
      UPDATE tracker_connections SET source_json = json_set(source_json, '$.workspacePath', @to)
      WHERE project_id = @projectId AND provider = 'beads' AND ${WORKSPACE} = @from`),
  },
];

function readPlaces(sql: string) {
  return statement<[projectId: number], { place: string | null }>(sql);
}

function movePlace(sql: string) {
  return statement<[move: { projectId: number; from: string; to: string }]>(sql);
}

/** The project's folder lies elsewhere now. `follow` tells where each place is that was known of it. */
export function moveProjectFolder(
  db: DatabaseLike,
  projectId: number,
  follow: (place: string) => string,
): void {
  db.transaction(() => {
    for (const { read, move } of places) {
      for (const { place } of read(db).all(projectId)) {
        if (place) move(db).run({ projectId, from: place, to: follow(place) });
      }
    }
  })();
}
