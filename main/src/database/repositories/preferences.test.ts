/*
 * Runs both stores on a migrated database under one shared key: each starts without a value, keeps
 * the later of two writes and stays apart from the other, and a deleted page state reads as
 * undefined again.
 */
import { expect, test } from 'vitest';
import { migratedDatabaseService } from '../../../../test/builders';

test('preferences and the state of the page are kept by key', () => {
  const database = migratedDatabaseService();
  expect([database.getUserPreference('theme'), database.getUIState('theme')]).toEqual([null, undefined]);
  for (const value of ['dark', 'light']) {
    database.setUserPreference('theme', value);
    database.setUIState('theme', `${value} page`);
  }
  expect([database.getUserPreference('theme'), database.getUIState('theme')]).toEqual([
    'light',
    'light page',
  ]);
  database.deleteUIState('theme');
  expect(database.getUIState('theme')).toBeUndefined();
});
