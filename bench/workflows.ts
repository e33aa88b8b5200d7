/** What it costs to create a run, against writing its two rows alone. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../main/src/database/database';
import { buildBuiltInWorkflows } from '../main/src/orchestrator/builtInWorkflows';
import { WorkflowRegistry } from '../main/src/orchestrator/workflowRegistry';
import { median, repeat, report, time } from './tools/measure';

const LAUNCHES = 1000;

/**
 * Each execution gets a new folder, so runs and revisions left by an earlier one cannot enter the
 * counts.
 */
const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const service = new DatabaseService(join(folder, 'runs.db'));
try {
  service.initialize();
  measureRunCreation();
} finally {
  // Closed before its folder is removed, because Windows refuses to delete a file that is still
  // open.
  service.close();
  rmSync(folder, { recursive: true, force: true });
}

function measureRunCreation(): void {
  const db = service.getDb();
  const projectId = service.createProject('Bench', '/bench').id;
  const silent = { info() {}, warn() {}, error() {}, debug() {} };
  const registry = new WorkflowRegistry(db, silent);
  registry.ensureGlobalBuiltIns(buildBuiltInWorkflows());

  const launch = () => registry.createRun('wf-global-ship', 'sdk', 'session', 'default', { projectId });
  const creation = median(repeat(LAUNCHES, () => time(launch)));
  const revisions = db.prepare('SELECT COUNT(*) FROM workflow_revisions').pluck().get();
  const verdict = revisions === 1 ? 'good' : 'TOO MANY';
  console.log(
    `revisions kept after ${LAUNCHES} launches of one workflow: ${revisions} (exactly 1) ${verdict}`,
  );

  // One more launch, outside the timed ones, supplies a real row whose columns and values the bare
  // insert copies.
  const run = registry.getRunById(launch().runId)!;
  const columns = Object.keys(run);
  const insertRun = db.prepare(
    `INSERT INTO workflow_runs (${columns.join(', ')}) VALUES (${columns.map((column) => `@${column}`).join(', ')})`,
  );
  // Each row it selects is already in the table. OR IGNORE skips a row that collides with a unique
  // key, where a plain INSERT would fail the transaction.
  const insertRevision = db.prepare(
    'INSERT OR IGNORE INTO workflow_revisions (workflow_id, spec_hash, spec_json) SELECT workflow_id, spec_hash, spec_json FROM workflow_revisions',
  );
  let copies = 0;
  // One transaction around both inserts means one commit for each copy, not two.
  const insertRows = db.transaction(() => {
    // The id alone is replaced: `copy 0`, `copy 1` and so on, so no two copies share one.
    insertRun.run({ ...run, id: `copy ${copies++}` });
    insertRevision.run();
  });
  const bare = median(repeat(LAUNCHES, () => time(insertRows)));
  report('creation of a run, against writing its two rows', creation, bare, 10);
}
