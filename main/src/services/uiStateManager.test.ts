/*
 * Takes the list of open projects through an empty start, saving, damaged text and clearing.
 */
import { expect, test } from 'vitest';
import { migratedDatabaseService } from '../../../test/builders';
import { UIStateManager } from './uiStateManager';

test('the open projects are remembered, and damaged text reads as none', () => {
  const db = migratedDatabaseService();
  const state = new UIStateManager(db);
  expect(state.getExpandedState()).toEqual({ expandedProjects: [] });
  state.saveExpandedProjects([3, 1]);
  expect(new UIStateManager(db).getExpandedProjects()).toEqual([3, 1]);
  db.setUIState('treeView.expandedProjects', '{not json');
  expect(state.getExpandedProjects()).toEqual([]);
  // Without a fresh list here, the damaged text would read as empty even if clearing did nothing.
  state.saveExpandedProjects([2]);
  state.clear();
  expect(state.getExpandedProjects()).toEqual([]);
});
