/** What it costs that agents report their documents after every step, and that each card shows the parts of its idea. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../main/src/database/database';
import {
  ArtifactRouter,
  artifactChangeEvents,
  artifactProjectChannel,
} from '../main/src/orchestrator/artifactRouter';
import { resolveIdeaComponentsBatch } from '../main/src/orchestrator/ideaComponents/resolveIdeaComponents';
import { SerialQueues } from '../main/src/utils/serialQueues';
import type { DatabaseLike } from '../shared/types/seams';
import { median, report, time, timeAsync } from './tools/measure';

const FEW = 400;
/**
 * Ten times FEW, and the limits in measureIdeaParts are chosen with this factor in mind.
 */
const MANY = 4000;
const REPORTS = 1000;

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
/**
 * Messages of the service are dropped so that only results are printed, but errors still reach the
 * console.
 */
const service = new DatabaseService(join(folder, 'artifacts.db'), {
  info() {},
  warn() {},
  error: console.error,
  debug() {},
});
try {
  service.initialize();
  const projectId = service.createProject('Shop', folder).id;
  measureIdeaParts(projectId);
  await measureReports(projectId);
} finally {
  service.close();
  rmSync(folder, { recursive: true, force: true });
}

function measureIdeaParts(projectId: number): void {
  const db = service.getDb();
  const ids = Array.from({ length: MANY }, (_, index) => `ide_${index}`);
  // The rows are written past the program's own writers, so board and stage must be there already.
  // The service has to have made them together with the project.
  const board = db.prepare('SELECT id FROM boards WHERE project_id = ?').pluck().get(projectId);
  const stage = db
    .prepare('SELECT id FROM board_stages WHERE board_id = ? ORDER BY position')
    .pluck()
    .get(board);
  const insertIdea = db.prepare(`
    INSERT INTO ideas (id, project_id, board_id, stage_id, ref, title, body) VALUES (?, ?, ?, ?, ?, ?, ?)`);
  const insertTask = db.prepare(`
    INSERT INTO tasks (id, project_id, board_id, stage_id, ref, title, originating_idea_id)
    VALUES (?, ?, ?, ?, ?, ?, ?)`);
  const body = `## Idea spec\n\n${'A line of the specification.\n'.repeat(20)}`;
  // One transaction for all 8,000 rows. Otherwise every insert would be committed on its own, and
  // the preparation would take far longer.
  db.transaction(() => {
    for (const id of ids) {
      insertIdea.run(id, projectId, board, stage, `I-${id}`, id, body);
      // Every idea gets exactly one task, tied to it by the last value, so there is a part to find
      // for each.
      insertTask.run(`tsk_${id}`, projectId, board, stage, `T-${id}`, id, id);
    }
  })();

  // Gives back a function that has not run yet, because the clock must start before the work and
  // not with the choice of the ids.
  const resolve = (amount: number) => () => resolveIdeaComponentsBatch(db, ids.slice(0, amount));
  // Few and many are timed right after one another, 15 times, so a slow phase of the machine
  // touches both medians.
  const pairs = Array.from({ length: 15 }, () => ({ few: time(resolve(FEW)), many: time(resolve(MANY)) }));
  const [few, many] = [median(pairs.map((pair) => pair.few)), median(pairs.map((pair) => pair.many))];
  // Ten times the ideas may take twelve times as long: work that grows with their number passes,
  // work that grows with its square would come near a hundred times.
  report(`parts of ${MANY} ideas against ${FEW}`, many, few, 12);

  const counts = [FEW, MANY].map((amount) => {
    let prepared = 0;
    // Passes the calls on to the real database and counts how many statements are prepared on the
    // way.
    const counting: DatabaseLike = {
      prepare(sql: string) {
        prepared += 1;
        return db.prepare(sql);
      },
      transaction: (work: never) => db.transaction(work),
    } as never;
    resolveIdeaComponentsBatch(counting, ids.slice(0, amount));
    return prepared;
  });
  // The count may grow no faster than the ideas. If 400 of them need 2 statements, 4,000 may need
  // 20.
  const verdict = counts[1]! <= 10 * counts[0]! ? 'good' : 'TOO MANY';
  console.log(`statements for ${FEW} and ${MANY} ideas: ${counts.join(' and ')} ${verdict}`);
}

async function measureReports(projectId: number): Promise<void> {
  const db = service.getDb();
  db.exec(`
    INSERT INTO workflows (id, name) VALUES ('bench', 'bench');
    INSERT INTO workflow_runs (id, workflow_id, project_id, status) VALUES ('run', 'bench', ${projectId}, 'running')`);
  const router = ArtifactRouter.initialize(db);
  const payloadJson = JSON.stringify({ markdown: 'A line of the brief.\n'.repeat(500) });
  const change = {
    op: 'create',
    actor: 'agent:x',
    runId: 'run',
    atype: 'project-brief',
    label: 'Brief',
  } as const;
  const again = () => router.apply(projectId, { ...change, payloadJson });
  // The first report creates the document and yields the id for the direct updates. It comes
  // before the counting starts, so its own traces are not taken for those of a repeated report.
  const { artifactId } = await again();

  let heard = 0;
  artifactChangeEvents.on(artifactProjectChannel(projectId), () => {
    heard += 1;
  });
  const events = db.prepare(`SELECT COUNT(*) FROM entity_events WHERE entity_type = 'artifact'`).pluck();
  const before = events.get() as number;
  const write = db.prepare('UPDATE artifacts SET label = ?, payload_json = ?, reported_at = ? WHERE id = ?');
  // A queue of this measurement's own, so that the plain update pays for waiting its turn too, and
  // the comparison shows what the router adds beyond that.
  const queue = new SerialQueues<number>().of(projectId); // in which every change of a project takes its turn
  const direct: number[] = [];
  const reported: number[] = [];
  for (let round = 0; round < 15; round += 1) {
    direct.push(
      await timeAsync(async () => {
        for (let index = 0; index < REPORTS; index += 1) {
          const now = new Date().toISOString();
          // Awaited one by one, just like the reports below, since a batch queued at once would be
          // cheaper for each update.
          await queue.add(() => write.run(change.label, payloadJson, now, artifactId));
        }
      }),
    );
    reported.push(
      await timeAsync(async () => {
        for (let index = 0; index < REPORTS; index += 1) await again();
      }),
    );
  }
  report(`${REPORTS} reports without news against direct updates`, median(reported), median(direct), 3);
  // Unchanged reports should leave no trace. After 15 rounds of 1,000 the history must have as
  // many rows as before, and the listener must have heard nothing.
  const added = (events.get() as number) - before;
  console.log(
    `they add ${added} rows of history and ${heard} events ${added + heard === 0 ? 'good' : 'TOO MANY'}`,
  );
}
