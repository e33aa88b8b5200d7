import { sep } from 'node:path';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../statement';

interface Move {
  projectId: number;
  from: string;
  to: string;
}

/** Every column that names a place in a project's folder, with the one that names the project. */
const PLACES = [
  ['projects', 'path', 'id'],
  ['projects', 'worktree_folder', 'id'],
  ['sessions', 'worktree_path', 'project_id'],
  ['workflow_runs', 'worktree_path', 'project_id'],
] as const;

type MoveColumn = ReturnType<typeof statement<[move: Move & { sep: string }]>>;

const moved = (place: string) => `@to || substr(${place}, length(@from) + 1)`;
const isInside = (place: string) => `substr(${place} || @sep, 1, length(@from) + 1) = @from || @sep`;

const moves = PLACES.map(
  ([table, column, project]): MoveColumn =>
    statement(`
    UPDATE ${table} SET ${column} = ${moved(column)} WHERE ${project} = @projectId AND ${isInside(column)}`),
);

/** A tracker that lives in the folder itself. */
const WORKSPACE = `(source_json ->> '$.workspacePath')`;
const moveTracker: MoveColumn = statement(`
  UPDATE tracker_connections SET source_json = json_set(source_json, '$.workspacePath', ${moved(WORKSPACE)})
  WHERE project_id = @projectId AND provider = 'beads' AND ${isInside(WORKSPACE)}`);

/** The project's folder lies elsewhere now, and with it all that is in it. */
export function moveProjectFolder(db: DatabaseLike, move: Move): void {
  db.transaction(() => {
    for (const moveColumn of [...moves, moveTracker]) moveColumn(db).run({ ...move, sep });
  })();
}
