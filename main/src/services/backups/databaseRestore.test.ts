/*
 * Makes backups of a real database on disk, changes the database, restores it and reads the file
 * again. The tests close the service's connection before they restore, as nothing may hold the
 * database open then. What they compare is which events come back, which lineage the next backup
 * writes to, and what becomes of writes that were waiting for a tracker.
 */
import { existsSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { insertRow, migratedDatabaseService } from '../../../../test/builders';
import { mintLineage } from '../databaseBackupArchive';
import { copyDatabase, processSnapshot } from '../databaseBackupSnapshot';
import { restoreDatabase } from './databaseRestore';

function databaseWithRuns(...runs: string[]) {
  const db = migratedDatabaseService().getDb();
  const databasePath = db.name;
  const deltaDir = join(dirname(databasePath), 'raw-events');
  const backupPath = join(dirname(databasePath), 'backup.db');
  // The rows below name a workflow, a project and a connection that are not inserted here.
  db.pragma('foreign_keys = OFF');
  for (const id of runs) {
    insertRow(db, 'workflow_runs', { id, workflow_id: 'flow', project_id: 1, policy_json: '{}' });
  }
  return {
    db,
    paths: { databasePath, deltaDir, backupPath },
    say: (run_id: string, payload_json: string, dedup_key: string | null = null) =>
      insertRow(db, 'raw_events', { run_id, event_type: 'assistant', payload_json, dedup_key }),
    async backUp() {
      // The snapshot is processed in place, so the copy has to come first. The live database is
      // only its source.
      await copyDatabase(databasePath, backupPath);
      return processSnapshot({ snapshotPath: backupPath, deltaDir });
    },
  };
}

test('a restored database has every event of its day, and goes on with an archive of its own', async () => {
  const { db, paths, say, backUp } = databaseWithRuns('kept', 'deleted');
  say('kept', 'first');
  say('deleted', 'of a run that goes');
  say('kept', 'so far', 'agent-1');
  await backUp();
  // The first backup saw this run. Its event must not return, because a restore takes only events
  // whose run is in the backup.
  db.exec("DELETE FROM raw_events WHERE run_id = 'deleted'; DELETE FROM workflow_runs WHERE id = 'deleted'");
  // The same event now differs from what the first backup saw, and the later text has to win.
  db.exec("UPDATE raw_events SET payload_json = 'in the end' WHERE dedup_key = 'agent-1'");
  say('kept', 'last');
  const marker = await backUp();
  say('kept', 'after the backup');
  db.close();

  const kept = await restoreDatabase(paths);
  expect(existsSync(kept ?? '')).toBe(true);
  const restored = new Database(paths.databasePath);
  const events = restored.prepare('SELECT payload_json FROM raw_events ORDER BY id').pluck().all();
  restored.close();
  expect(events).toEqual(['first', 'in the end', 'last']);
  // The restore began a second lineage. Its watermark equals the old one because the event said
  // after the backup is gone.
  expect(await backUp()).toEqual({ lineage: 'lineage-0002', watermark: marker.watermark });
  expect(mintLineage(paths.deltaDir)).toBe('lineage-0003');
});

test('what was undone by going back to a backup without an archive stays undone', async () => {
  const { db, paths, say, backUp } = databaseWithRuns('run');
  const fullBackup = join(dirname(paths.backupPath), 'full.db');
  say('run', 'first');
  // A plain copy carries no archive marker, so restoring it reads no shards.
  await copyDatabase(paths.databasePath, fullBackup);
  say('run', 'undone');
  await backUp();
  db.close();
  await restoreDatabase({ ...paths, backupPath: fullBackup });
  // The archive had gone up to event 2, but the database is back at event 1. A new lineage keeps
  // the undone event apart from what follows.
  expect(await backUp()).toEqual({ lineage: 'lineage-0002', watermark: 1 });
});

test('a restored database can be restored again when the archive is lost', async () => {
  const { db, paths, say, backUp } = databaseWithRuns('run');
  say('run', 'first');
  await backUp();
  db.close();
  await restoreDatabase(paths);
  rmSync(paths.deltaDir, { recursive: true });
  // The first restore dropped the marker from the database, so this copy asks nothing of the lost
  // archive.
  await copyDatabase(paths.databasePath, paths.backupPath); // as it is kept when nothing can be archived
  await restoreDatabase(paths);
  const restored = new Database(paths.databasePath);
  expect(restored.prepare('SELECT payload_json FROM raw_events').pluck().all()).toEqual(['first']);
  restored.close();
});

test('what waited for an issue tracker is not sent again; a new issue is looked for first', async () => {
  const { db, paths, backUp } = databaseWithRuns();
  const waiting = { connection_id: 'c', payload_json: '{}', state: 'pending' };
  insertRow(db, 'tracker_outbox', { ...waiting, kind: 'create_issue', client_key: 'key' });
  insertRow(db, 'tracker_outbox', { ...waiting, kind: 'update_state', external_id: 'issue' });
  await backUp();
  db.close();
  await restoreDatabase(paths);
  const restored = new Database(paths.databasePath);
  const states = restored.prepare('SELECT state FROM tracker_outbox ORDER BY id').pluck().all();
  restored.close();
  // The row with a client key may already have become an issue, so it turns ambiguous. The one
  // without a key counts as done.
  expect(states).toEqual(['ambiguous', 'done']);
});
