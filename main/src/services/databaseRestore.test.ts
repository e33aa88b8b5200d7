/*
 * Takes a migrated database through two backups with changes in between, restores the second, and
 * checks that backup and archive together give back the events of that moment. Copying and
 * processing run directly, without the service or a worker. At the end another backup shows which
 * lineage the restored database continues in.
 */
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { insertRow, migratedDatabaseService } from '../../../test/builders';
import { mintLineage } from './databaseBackupArchive';
import { copyDatabase, processSnapshot } from './databaseBackupSnapshot';
import { restoreDatabase } from './databaseRestore';

test('a restored database has every event of its day, and goes on with an archive of its own', async () => {
  const service = migratedDatabaseService();
  const db = service.getDb();
  const databasePath = db.name;
  const folder = dirname(databasePath);
  const deltaDir = join(folder, 'raw-events');
  const backupPath = join(folder, 'backup.db');
  // Writes to the same path each time, so the restore starts from the second backup, while the
  // archive keeps the shards of both.
  const backUp = async () => {
    await copyDatabase(databasePath, backupPath);
    return processSnapshot({ snapshotPath: backupPath, deltaDir });
  };
  // Lets the runs name a workflow and a project that are not inserted here.
  db.pragma('foreign_keys = OFF');
  for (const id of ['kept', 'deleted']) {
    insertRow(db, 'workflow_runs', { id, workflow_id: 'flow', project_id: 1, policy_json: '{}' });
  }
  const say = (run_id: string, payload_json: string, dedup_key: string | null = null) =>
    insertRow(db, 'raw_events', { run_id, event_type: 'assistant', payload_json, dedup_key });
  say('kept', 'first');
  say('deleted', 'of a run that goes');
  // Has a key, so it stays in the backup and is also in the archive, there with its early text.
  // The restore must prefer the backup.
  say('kept', 'so far', 'agent-1');
  await backUp();
  // The first shard still holds this event. The restore must leave it out, because its run is gone
  // from the backup.
  db.exec("DELETE FROM raw_events WHERE run_id = 'deleted'; DELETE FROM workflow_runs WHERE id = 'deleted'");
  db.exec("UPDATE raw_events SET payload_json = 'in the end' WHERE dedup_key = 'agent-1'");
  say('kept', 'last');
  const marker = await backUp();
  // Belongs to no backup, so going back loses it.
  say('kept', 'after the backup');
  service.close();

  const kept = await restoreDatabase({ backupPath, deltaDir, databasePath });
  expect(existsSync(kept ?? '')).toBe(true);
  const restored = new Database(databasePath);
  const events = restored.prepare('SELECT payload_json FROM raw_events ORDER BY id').pluck().all();
  restored.close();
  expect(events).toEqual(['first', 'in the end', 'last']);
  expect(await backUp()).toEqual({ lineage: 'lineage-0002', watermark: marker.watermark });
  // Minting hands out the next number, so 3 shows that the restore and the backup after it used up
  // only one lineage between them.
  expect(mintLineage(deltaDir)).toBe('lineage-0003');
});
