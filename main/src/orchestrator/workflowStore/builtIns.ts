import { readFileSync } from 'node:fs';
import { isPermissionMode, type PermissionMode } from '../../../../shared/types/permissionMode';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { QUICK_WORKFLOW_NAME } from '../../../../shared/types/workflows';
import { parseMarkdownFrontmatter } from '../../../../shared/utils/frontmatter';
import { statement } from '../../database/statement';
import { builtInWorkflowId } from './workflows';

export interface BuiltInWorkflow {
  name: string;
  /** Of its document. */
  path: string;
}

// What users set stays: slot, dials, rotation and archive stamp are not named here.
const upsert = statement<(string | number | null)[]>(`
  INSERT INTO workflows (id, project_id, name, workflow_path, permission_mode) VALUES (?, ?, ?, ?, ?)
  ON CONFLICT (id) DO UPDATE SET
    workflow_path = excluded.workflow_path, permission_mode = excluded.permission_mode
  WHERE workflow_path IS NOT excluded.workflow_path OR permission_mode <> excluded.permission_mode`);

/** One row for each, shared by every project, or a project's own when `projectId` is given. */
export function seedBuiltIns(
  db: DatabaseLike,
  builtIns: readonly BuiltInWorkflow[],
  projectId: number | null = null,
): void {
  const seeds = builtIns.map(({ name, path }) => [name, path, permissionModeOf(path)] as const);
  db.transaction(() => {
    for (const [name, path, permissionMode] of seeds) {
      upsert(db).run(builtInWorkflowId(name, projectId), projectId, name, path, permissionMode);
    }
  })();
}

/** Only the leading block of a document declares anything. Null when it declares no mode that there is. */
export function extractPermissionMode(document: string): PermissionMode | null {
  const declared = parseMarkdownFrontmatter(document).frontmatter.permission_mode;
  return isPermissionMode(declared) ? declared : null;
}

function permissionModeOf(path: string): PermissionMode {
  try {
    return extractPermissionMode(readFileSync(path, 'utf8')) ?? 'default';
  } catch {
    return 'default'; // a run without its document fails with a reason; a list of workflows need not
  }
}

const insertQuick = statement<[id: string, projectId: number, name: string]>(
  'INSERT OR IGNORE INTO workflows (id, project_id, name) VALUES (?, ?, ?)',
);

/** Answers the id of the workflow on whose runs the project's chats hang. */
export function ensureQuickWorkflow(db: DatabaseLike, projectId: number): string {
  const id = builtInWorkflowId(QUICK_WORKFLOW_NAME, projectId);
  insertQuick(db).run(id, projectId, QUICK_WORKFLOW_NAME);
  return id;
}
