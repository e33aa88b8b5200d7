import type { DatabaseLike } from '../../../../shared/types/seams';
import { type ConnectionRow, listLinks, markOrphaned, upsertLink } from './store';

/**
 * In a local workspace the name begins every issue's id, and changes with it. Were the links left as they are, each of
 * their issues would count as deleted.
 */
export function followRenamedIssues(
  db: DatabaseLike,
  { id: connectionId, workspace_name: oldName }: ConnectionRow,
  newName: string,
  issueIds: ReadonlySet<string>,
): void {
  if (oldName === null || oldName === newName) return;
  const renamed = (id: string) => (id.startsWith(`${oldName}-`) ? newName + id.slice(oldName.length) : id);
  for (const link of listLinks(db, connectionId, { activeOnly: true })) {
    const { external_id, external_parent_id: parentId } = link;
    const issueId = renamed(external_id);
    if (!issueIds.has(issueId)) {
      markOrphaned(db, link.id);
      continue;
    }
    const ids = { external_id: issueId, external_identifier: issueId };
    upsertLink(db, { ...link, ...ids, external_parent_id: parentId && renamed(parentId) });
  }
}
