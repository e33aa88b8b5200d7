/** The files that tasks are expected to touch. Lanes that want the same one are not worked on side by side. */
import { posix, win32 } from 'node:path';
import { TaskChangeError, type TaskFile } from '../../../../shared/types/backlog';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';

const filesOf = statement<[taskId: string], TaskFile>(
  'SELECT file_path AS path, ownership FROM task_files WHERE task_id = ? ORDER BY id',
);
const deleteFiles = statement<[taskId: string]>('DELETE FROM task_files WHERE task_id = ?');
const insertFile = statement<[taskId: string, path: string, ownership: string]>(
  'INSERT INTO task_files (task_id, file_path, ownership) VALUES (?, ?, ?)',
);

export function selectTaskFiles(db: DatabaseLike, taskId: string): TaskFile[] {
  return filesOf(db).all(taskId);
}

export function writeTaskFiles(db: DatabaseLike, taskId: string, files: readonly TaskFile[]): void {
  deleteFiles(db).run(taskId);
  for (const { path, ownership } of files) insertFile(db).run(taskId, path, ownership);
}

/** Each path once and written in one way, so that two tasks which name the same file are seen to. */
export function normalizedTaskFiles(files: readonly TaskFile[]): TaskFile[] {
  const byPath = new Map(files.map((file) => [relativePath(file.path), file.ownership]));
  return [...byPath].map(([path, ownership]) => ({ path, ownership }));
}

function relativePath(given: string): string {
  const path = posix.normalize(given.trim().replaceAll('\\', '/'));
  const leadsOut = path === '.' || path.split('/')[0] === '..' || win32.parse(path).root !== '';
  if (leadsOut) throw new TaskChangeError('invalid_file', `"${given}" is no path inside the repository`);
  return path;
}
