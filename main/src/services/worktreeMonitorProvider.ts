/*
 * Joins the database, the worktree registry and the disk usage service behind one small object
 * that keeps no state, so every registry call looks the project up anew.
 */
import type { DiskUsage, WorktreeRegistryEntry } from '../../../shared/types/systemSnapshot';
import type { DatabaseService } from '../database';
import type { DiskUsageService } from './diskUsageService';
import { loadWorktreeRegistry, type WorktreeRegistryDeps } from './worktreeRegistry';

export interface WorktreeMonitorDeps extends WorktreeRegistryDeps {
  database: WorktreeRegistryDeps['database'] & Pick<DatabaseService, 'getProject'>;
  diskUsage: Pick<DiskUsageService, 'getUsage' | 'requestFresh'>;
}

/** What the process monitor asks about a project's worktrees. */
export interface WorktreeMonitorProvider {
  /** Empty for a project that does not exist. */
  loadRegistry(projectId: number): Promise<WorktreeRegistryEntry[]>;
  getDiskUsage(path: string): DiskUsage;
  requestFresh(path: string): void;
}

export function createWorktreeMonitorProvider(deps: WorktreeMonitorDeps): WorktreeMonitorProvider {
  return {
    async loadRegistry(projectId) {
      const project = deps.database.getProject(projectId);
      // Passing deps on whole also hands over the optional readSiblingClaims; without it no
      // worktree is tagged "sibling-owned" or "unknown-owner".
      return project ? loadWorktreeRegistry(deps, project) : [];
    },
    // Called through diskUsage, so the service's method keeps its `this`.
    getDiskUsage: (path) => deps.diskUsage.getUsage(path),
    requestFresh: (path) => deps.diskUsage.requestFresh(path),
  };
}
