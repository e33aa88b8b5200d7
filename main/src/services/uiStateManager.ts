/*
 * Keeps the ids of open projects as JSON text under one key; nothing is cached, so each read
 * parses what is stored.
 */
import type { DatabaseService } from '../database';

const EXPANDED_PROJECTS = 'treeView.expandedProjects';

/** How the user left the sidebar. */
export class UIStateManager {
  constructor(private readonly db: Pick<DatabaseService, 'getUIState' | 'setUIState' | 'deleteUIState'>) {}

  getExpandedProjects(): number[] {
    try {
      // A key without a value falls back to '[]', so it gives an empty list without passing
      // through the catch.
      const stored: unknown = JSON.parse(this.db.getUIState(EXPANDED_PROJECTS) ?? '[]');
      return Array.isArray(stored) ? stored : [];
    } catch {
      return []; // the next change replaces it
    }
  }

  saveExpandedProjects(projectIds: number[]): void {
    this.db.setUIState(EXPANDED_PROJECTS, JSON.stringify(projectIds));
  }

  getExpandedState(): { expandedProjects: number[] } {
    return { expandedProjects: this.getExpandedProjects() };
  }

  clear(): void {
    this.db.deleteUIState(EXPANDED_PROJECTS);
  }
}
