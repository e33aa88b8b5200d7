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

const moves = PLACES.map(([table, column, project]) =>
  statement<[move: Move & { sep: string }]>(`
    UPDATE ${table} SET ${column} = @to || substr(${column}, length(@from) + 1)
    WHERE ${project} = @projectId AND substr(${column} || @sep, 1, length(@from) + 1) = @from || @sep`),
);

/** The project's folder lies elsewhere now, and with it all that is in it. */
export function moveProjectFolder(db: DatabaseLike, move: Move): void {
  db.transaction(() => {
    for (const moveColumn of moves) moveColumn(db).run({ ...move, sep });
  })();
}
