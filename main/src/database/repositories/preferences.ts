/** Two stores of texts by key. */
import type { DatabaseLike } from '../../../../shared/types/seams';
import { statement } from '../statement';

const selectPreference = statement<[key: string], { value: string | null }>(
  'SELECT value FROM user_preferences WHERE key = ?',
);

/**
 * A key without a row and a row that holds NULL both come back as null, so callers cannot tell the
 * two apart.
 */
export function getUserPreference(db: DatabaseLike, key: string): string | null {
  return selectPreference(db).get(key)?.value ?? null;
}

/**
 * The first write of a key inserts a row. A later one meets the conflict on key and replaces the
 * value in place, with a fresh updated_at, so callers need not check what is stored.
 */
const writePreference = statement<[key: string, value: string]>(`
  INSERT INTO user_preferences (key, value) VALUES (?, ?)
  ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = CURRENT_TIMESTAMP`);

export function setUserPreference(db: DatabaseLike, key: string, value: string): void {
  writePreference(db).run(key, value);
}

const selectUIState = statement<[key: string], { value: string }>('SELECT value FROM ui_state WHERE key = ?');

/** How the user left the page, such as the projects that are open in the sidebar. */
export function getUIState(db: DatabaseLike, key: string): string | undefined {
  // A missing row gives undefined here, where getUserPreference gives null.
  return selectUIState(db).get(key)?.value;
}

const writeUIState = statement<[key: string, value: string]>(`
  INSERT INTO ui_state (key, value) VALUES (?, ?)
  ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = CURRENT_TIMESTAMP`);

export function setUIState(db: DatabaseLike, key: string, value: string): void {
  writeUIState(db).run(key, value);
}

const removeUIState = statement<[key: string]>('DELETE FROM ui_state WHERE key = ?');

/**
 * A key that has no row is no error: nothing is deleted, and getUIState gives undefined either
 * way.
 */
export function deleteUIState(db: DatabaseLike, key: string): void {
  removeUIState(db).run(key);
}
