/** What it costs to follow runs: their events, what they have used, and what is left of them in memory. */
import { EventEmitter } from 'node:events';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../main/src/database/database';
import { makeLoggerLike } from '../main/src/orchestrator/loggerLike';
import { createHistoryReader } from '../main/src/orchestrator/programmatic/monitor/historyReader';
import { RunExecutor } from '../main/src/orchestrator/runExecutor';
import { RunQueueRegistry } from '../main/src/orchestrator/runQueueRegistry';
import { bridgeEvents } from '../main/src/orchestrator/runs/runEventBridge';
import { redrive } from '../main/src/orchestrator/runs/runQueueDiscipline';
import { runBootUsageBackfills } from '../main/src/orchestrator/runs/usage/runUsageBackfill';
import { rollupRunUsage } from '../main/src/orchestrator/runs/usage/runUsageRollup';
import { WorkflowRegistry } from '../main/src/orchestrator/workflowRegistry';
import { median, repeat, report, time } from './tools/measure';

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const service = new DatabaseService(join(folder, 'sessions.db'));
service.initialize();
const db = service.getDb();
const projectId = service.createProject('Bench', '/bench').id;
/**
 * The later keys win, so info and debug fall silent while the rest of the logger stays as it was
 * made.
 */
const logger = { ...makeLoggerLike(), info() {}, debug() {} };
// Every run inserted below names this workflow, so its row comes first.
db.prepare(`INSERT INTO workflows (id, name) VALUES ('bench', 'bench')`).run();
const insertRun = db.prepare(
  `INSERT INTO workflow_runs (id, workflow_id, project_id, status) VALUES (?, 'bench', ?, ?)`,
);
const insertEvent = db.prepare(
  `INSERT INTO raw_events (run_id, event_type, payload_json, created_at) VALUES (?, ?, ?, ?)`,
);
/**
 * Lines of the type stream_event are dropped by their text, before any parsing. The match needs
 * the compact form, without a space after the colon.
 */
const turn = readFileSync('test/turns/claude.jsonl', 'utf8')
  .trim()
  .split('\n')
  .filter((line) => !line.includes('"type":"stream_event"'));
const eventsOf = (count: number) =>
  Array.from({ length: count }, (_, index) => turn[index % turn.length] ?? '');

try {
  measureBridge();
  measureSupervisor();
  await measureBackfill();
  await measureMemory();
} finally {
  service.close();
  rmSync(folder, { recursive: true, force: true });
}

function measureBridge(): void {
  const texts = eventsOf(10_000);
  // Parsing happens ahead of the clock, because the bridge takes objects while the bare insert
  // takes finished texts.
  const frames = texts.map((text) => JSON.parse(text));
  const bare: number[] = [];
  const bridged: number[] = [];
  // Each round has runs of its own, so no run collects the events of two rounds.
  for (const round of [1, 2, 3]) {
    insertRun.run(`bare ${round}`, projectId, 'running');
    insertRun.run(`bridged ${round}`, projectId, 'running');
    const now = new Date().toISOString();
    // No transaction surrounds these inserts, so SQLite commits each one by itself.
    bare.push(time(() => texts.forEach((text) => insertEvent.run(`bare ${round}`, 'assistant', text, now))));
    const runId = `bridged ${round}`;
    const source = new EventEmitter();
    const bridge = bridgeEvents({ runId, source, db, logger, publisher: { publish() {} } });
    // An emitter calls its listeners before emit returns, so whatever the bridge does
    // synchronously with an event falls inside the measured time.
    const tell = (data: unknown) =>
      source.emit('output', { panelId: runId, sessionId: runId, type: 'json', data, timestamp: new Date() });
    bridged.push(time(() => frames.forEach(tell)));
    // Detaching the bridge happens outside the clock, and the next round starts with a new
    // emitter.
    bridge.dispose();
  }
  report(
    '10,000 events over a bridge that stores them, against a bare insert',
    median(bridged),
    median(bare),
    2,
  );
}

/** What the supervisor reads before it answers a question about the run. */
function measureSupervisor(): void {
  const now = new Date().toISOString();
  const lengths = { short: 500, long: 50_000 };
  const read: Record<string, number> = {};
  for (const [name, length] of Object.entries(lengths)) {
    insertRun.run(name, projectId, 'running');
    // One transaction spares 50,000 separate commits while filling. None of this is timed.
    db.transaction(() => {
      for (const text of eventsOf(length)) insertEvent.run(name, JSON.parse(text).type, text, now);
    })();
    const history = createHistoryReader(db, { listLanes: () => [] }, logger);
    // Both lengths are read 50 times and the median kept, so a single slow read does not decide.
    // The long run has a hundred times the events of the short one.
    read[name] = median(repeat(50, () => time(() => history.read(name))));
  }
  report('what a supervisor reads of 50,000 events, against 500', read.long ?? 0, read.short ?? 0, 3);
}

async function measureBackfill(): Promise<void> {
  const texts = eventsOf(1000);
  const now = new Date().toISOString();
  // This makes 300 runs of 1,000 events each, 300,000 rows in one transaction. They must be stored
  // before the backfill below has anything to add up.
  db.transaction(() => {
    for (let run = 0; run < 300; run++) {
      insertRun.run(`used ${run}`, projectId, 'completed');
      for (const text of texts) insertEvent.run(`used ${run}`, JSON.parse(text).type, text, now);
    }
  })();
  // The worst against the worst: a busy machine holds up both.
  const folding = Math.max(...repeat(100, () => time(() => rollupRunUsage(db, 'used 0', logger))));
  let latest = 0;
  let expected = performance.now() + 10;
  // The timer can fire only when the backfill lets go of the event loop. If it was due at 10 ms
  // and fires at 35 ms, it is 25 ms late, and the largest such delay is kept.
  const timer = setInterval(() => {
    latest = Math.max(latest, performance.now() - expected);
    // The next due moment counts from this firing, so one delay is not added to the following
    // ones.
    expected = performance.now() + 10;
  }, 10);
  await runBootUsageBackfills(db, {}, logger);
  clearInterval(timer);
  report('how late a timer is while 300 runs are added up, against adding up one', latest, folding, 2);
}

/** A program that runs for weeks must not remember every run it has driven. */
async function measureMemory(): Promise<void> {
  // One registry and one executor serve all 500 runs, so whatever they keep of a settled run piles
  // up and shows in the heap.
  const runQueues = new RunQueueRegistry();
  // The spawner resolves at once and the publisher drops everything, so no agent process is
  // started.
  const runExecutor = new RunExecutor({
    spawner: { spawnCliProcess: async () => {}, abort: async () => {} },
    source: new EventEmitter() as never,
    registry: new WorkflowRegistry(db, logger),
    publisher: { publish() {} },
    promptReader: { read: () => ({ prompt: 'Follow the flow.', systemPromptAppend: '' }) },
    ...{ db, logger },
  });
  const heapAfter = new Map<number, number>();
  for (let run = 1; run <= 500; run++) {
    insertRun.run(`settled ${run}`, projectId, 'running');
    // Each run is awaited before the next begins, so runs do not overlap when the heap is read.
    await redrive(`settled ${run}`, () => {}, { runQueues, runExecutor, logger });
    // The first reading waits for 50 runs, so what is loaded or compiled once is already in it.
    // What grows after that comes with the further 450 runs.
    if (run !== 50 && run !== 500) continue;
    // Node has this function only when started with --expose-gc. Without it the call is skipped,
    // and garbage not yet collected counts in the reading.
    globalThis.gc?.();
    heapAfter.set(run, process.memoryUsage().heapUsed / 2 ** 20);
  }
  report('heap after 500 runs, against 50', heapAfter.get(500) ?? 0, heapAfter.get(50) ?? 0, 1.1, 'MB');
}
