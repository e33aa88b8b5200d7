import type { DatabaseService, Project } from '../database';
import { isWithin } from '../utils/isWithin';

type TrustRecords = Pick<DatabaseService, 'getSessionByWorktreePath' | 'getProject' | 'getAllProjects'>;

/** Whether the user trusts the permission rules of the project that a folder belongs to. */
export function isInTrustedProject(records: TrustRecords, folder: string): boolean {
  return findOwner(records, folder)?.permission_trust === 'trusted';
}

function findOwner(records: TrustRecords, folder: string): Project | undefined {
  const session = records.getSessionByWorktreePath(folder);
  if (session) return records.getProject(session.project_id);
  const projects = records.getAllProjects();
  return projects.find(({ path }) => path === folder) ?? projects.find(({ path }) => isWithin(folder, path));
}
