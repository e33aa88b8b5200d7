/*
 * Reads, creates, archives and deletes the rows of the workflows, both those of one project and
 * those that all projects share. Ids and names together tell the kinds of rows apart: built-in
 * rows have an id derived from their name, and the user's own have a random part in it.
 * `requireWorkflow` is the common way in for changes, turning a missing row into a 'not_found'
 * refusal under the caller's operation name. Archiving and deleting then pass `refuseReserved`,
 * and deleting also demands that no run hangs on the row.
 */
import { randomBytes } from 'node:crypto';
import type { PermissionMode } from '../../../../shared/types/permissionMode';
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { Workflow } from '../../../../shared/types/workflowRows';
import {
  HALVORAN_WORKFLOW_NAMES,
  isHalvoranWorkflowName,
  QUICK_WORKFLOW_NAME,
  workflowNameIssue,
} from '../../../../shared/types/workflows';
import { statement } from '../../database/statement';
import { refusal } from './refusal';

/**
 * Shared by the reads and the insert, so a row just created has the same shape as one that is
 * looked up.
 */
const COLUMNS = `
  id, project_id, name, spec_json, workflow_path, permission_mode, created_at, archived_at, tuning_level, runtime_mix`;

const byId = statement<[id: string], Workflow>(`SELECT ${COLUMNS} FROM workflows WHERE id = ?`);

/**
 * Shared rows need the IS NULL test, as an equals sign does not match NULL in SQL. The rowid
 * settles the order of rows created at the same moment.
 */
const ofProject = statement<[projectId: number], Workflow>(`
  SELECT ${COLUMNS} FROM workflows WHERE project_id = ? OR project_id IS NULL ORDER BY created_at, rowid`);

export function selectWorkflow(db: DatabaseLike, workflowId: string): Workflow | null {
  return byId(db).get(workflowId) ?? null;
}

export function requireWorkflow(db: DatabaseLike, workflowId: string, operation: string): Workflow {
  const workflow = selectWorkflow(db, workflowId);
  if (!workflow) throw refusal(operation, `workflow ${workflowId} not found`, 'not_found');
  return workflow;
}

/** The built-in workflows in their usual order, then the user's own. */
export function selectWorkflowsOfProject(
  db: DatabaseLike,
  projectId: number,
  includeArchived: boolean,
): Workflow[] {
  // Built-in names rank by their place in the list and all others share the rank after the last
  // one. With three built-in names the ranks are 0, 1 and 2, and a workflow of the user's own gets
  // 3. The sort is stable, so equal ranks keep the order of creation from the query.
  const rank = ({ name }: Workflow) =>
    isHalvoranWorkflowName(name) ? HALVORAN_WORKFLOW_NAMES.indexOf(name) : HALVORAN_WORKFLOW_NAMES.length;
  return ofProject(db)
    .all(projectId)
    .filter((workflow) => !isSystemRow(workflow) && (includeArchived || workflow.archived_at === null))
    .toSorted((one, other) => rank(one) - rank(other));
}

/** The workflow behind chats, and built-in ones of earlier releases: rows that we made and no user can start. */
function isSystemRow({ id, name, project_id }: Workflow): boolean {
  // A workflow of the user's own does not match by its id: in project 7 it looks like
  // `wf-7-custom-1a2b3c4d`, whatever its name is. A row whose id does follow from its name is
  // hidden unless that name is still a built-in one.
  return id === builtInWorkflowId(name, project_id) && !isHalvoranWorkflowName(name);
}

/** `projectId` is null for the row that every project shares. */
export function builtInWorkflowId(name: string, projectId: number | null): string {
  // 'planner' gives `wf-7-planner` in project 7 and `wf-global-planner` for the shared row.
  // `isSystemRow` compares stored ids with this form, so a change here would alter which rows it
  // hides.
  return `wf-${projectId ?? 'global'}-${name}`;
}

export interface NewWorkflow {
  /** Null for every project. */
  projectId: number | null;
  name: string;
  specJson: string;
  permissionMode?: PermissionMode;
}

/**
 * The level is fixed to 'custom' because the row brings its own definition and has no other levels
 * to choose from.
 */
const insertCustom = statement<(string | number | null)[], Workflow>(`
  INSERT INTO workflows (id, project_id, name, spec_json, permission_mode, tuning_level)
  VALUES (?, ?, ?, ?, ?, 'custom')
  RETURNING ${COLUMNS}`);

/** A workflow called like a built-in one would be taken for it everywhere, so the name is checked here too. */
export function createCustomWorkflow(db: DatabaseLike, given: NewWorkflow): Workflow {
  const issue = workflowNameIssue(given.name);
  if (issue) throw refusal('createCustom', issue);
  // Four random bytes give eight hex digits. They keep the id independent of the name.
  const id = builtInWorkflowId(`custom-${randomBytes(4).toString('hex')}`, given.projectId);
  const { projectId, name, specJson, permissionMode = 'default' } = given;
  const created = insertCustom(db).get(id, projectId, name, specJson, permissionMode);
  if (!created) throw refusal('createCustom', `"${name}" was not stored`);
  return created;
}

const stampArchived = statement<[id: string]>(
  `UPDATE workflows SET archived_at = datetime('now') WHERE id = ?`,
);
const clearArchived = statement<[id: string]>('UPDATE workflows SET archived_at = NULL WHERE id = ?');

export function setWorkflowArchived(db: DatabaseLike, workflowId: string, archived: boolean): void {
  const operation = archived ? 'archiveWorkflow' : 'unarchiveWorkflow';
  // The check runs before the statement is chosen, and in both directions: a reserved row can be
  // neither archived nor brought back through here.
  refuseReserved(requireWorkflow(db, workflowId, operation), operation, archived ? 'archived' : 'unarchived');
  (archived ? stampArchived : clearArchived)(db).run(workflowId);
}

const runsOf = statement<[id: string], { count: number }>(
  'SELECT COUNT(*) AS count FROM workflow_runs WHERE workflow_id = ?',
);
const remove = statement<[id: string]>('DELETE FROM workflows WHERE id = ?');

/** Runs would go with their workflow, and what they cost and taught with them. */
export function deleteWorkflow(db: DatabaseLike, workflowId: string): void {
  // The count and the delete share a transaction, so no run can be added between them. A refusal
  // thrown inside ends it with nothing removed.
  db.transaction(() => {
    refuseReserved(requireWorkflow(db, workflowId, 'deleteWorkflow'), 'deleteWorkflow', 'deleted');
    const count = runsOf(db).get(workflowId)?.count ?? 0;
    if (count > 0) {
      const history = `workflow ${workflowId} has run history (${count} run(s)); refusing to delete`;
      throw refusal('deleteWorkflow', history, 'has_runs');
    }
    remove(db).run(workflowId);
  })();
}

function refuseReserved(workflow: Workflow, operation: string, done: string): void {
  const { name, project_id } = workflow;
  // The quick workflow is reserved in any project, the other built-in ones just as the shared row.
  // A row with a built-in name that belongs to project 7 can therefore be archived, and deleted
  // once it has no runs.
  const isReserved = name === QUICK_WORKFLOW_NAME || (project_id === null && isHalvoranWorkflowName(name));
  if (isReserved)
    throw refusal(operation, `'${name}' is a reserved built-in and cannot be ${done}`, 'reserved');
}
