/** What it costs to keep an agent's events and to make a chat from them. */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../main/src/database/database';
import {
  type ClaudeStreamEvent,
  EventRouter,
  MessageProjection,
  RawEventsSink,
  TypedEventNarrowing,
  type UnknownStreamEvent,
} from '../shared/streamParser';
import { median, repeat, report, time } from './tools/measure';

const EVENTS = 50_000;
/**
 * One instance serves the preparation of the events and both measurements.
 */
const narrowing = new TypedEventNarrowing();

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
try {
  measureRouting();
  measureProjection();
} finally {
  rmSync(folder, { recursive: true, force: true });
}

/** Narrowing, routing and storing, against inserting the finished texts. */
export function measureRouting(): void {
  const service = new DatabaseService(join(folder, 'events.db'));
  service.initialize();
  const db = service.getDb();
  const project = service.createProject('Bench', '/bench').id;
  db.prepare(`INSERT INTO workflows (id, name) VALUES ('bench', 'bench')`).run();
  const addRun = db.prepare(`INSERT INTO workflow_runs (id, workflow_id, project_id) VALUES (?, 'bench', ?)`);

  const texts = storedEvents(EVENTS);
  // Parsing is done ahead of the clock, so the routed time holds narrowing, routing and storing
  // alone.
  const frames = texts.map((text) => JSON.parse(text));
  const insert = db.prepare(
    `INSERT INTO raw_events (run_id, event_type, payload_json, created_at) VALUES (?, ?, ?, ?)`,
  );
  const bare: number[] = [];
  const routed: number[] = [];
  for (const round of [1, 2, 3]) {
    addRun.run(`bare ${round}`, project);
    addRun.run(`routed ${round}`, project);
    const now = new Date().toISOString();
    // The texts go in as they are, each insert with its own commit, since no transaction surrounds
    // them.
    bare.push(time(() => texts.forEach((text) => insert.run(`bare ${round}`, 'assistant', text, now))));
    // Each round has a new router with one sink, so an event is not also stored by the sink of an
    // earlier round.
    const router = new EventRouter<ClaudeStreamEvent | UnknownStreamEvent>();
    new RawEventsSink(db).attachToRouter(router, `routed ${round}`);
    routed.push(
      time(() => frames.forEach((frame) => router.emitForRun(`routed ${round}`, narrowing.narrow(frame)))),
    );
  }
  // The database is closed before the folder around it is removed.
  service.close();
  report('routing 50,000 events, against a bare insert', median(routed), median(bare), 3);
}

/** The cost of a row must not grow with the length of the run. */
export function measureProjection(): void {
  const long = storedEvents(EVENTS);
  // The short chat is the first tenth of the long one, so both hold the same kind of rows.
  const short = long.slice(0, EVENTS / 10);
  // Every pass starts with an empty projection. Parsing and narrowing are timed too, at the same
  // cost per row for both lengths.
  const project = (texts: string[]) => {
    const projection = new MessageProjection('bench');
    for (const text of texts) projection.project(narrowing.narrow(JSON.parse(text)));
  };
  const measure = (texts: string[]) => median(repeat(5, () => time(() => project(texts))));
  project(short); // the first pass also compiles the code
  // Ten times the rows take about ten times as long if a row costs the same everywhere. If its
  // cost grew in step with the length, the factor would be near a hundred.
  report('a chat of 50,000 rows, against one of 5,000', measure(long), measure(short), 15);
}

/** A recorded turn again and again, each time with messages and calls of its own. */
function storedEvents(count: number): string[] {
  const turn = readFileSync('test/turns/claude.jsonl', 'utf8').trim().split('\n');
  // The partial stream events are left out, and the rest is written back as text after narrowing,
  // once per recorded line.
  const stored = turn
    .filter((line) => !line.includes('"type":"stream_event"'))
    .map((line) => JSON.stringify(narrowing.narrow(JSON.parse(line))));
  return Array.from({ length: count }, (_, index) => {
    const round = Math.floor(index / stored.length);
    // All lines of a round get the same number, so a call and its result still carry the same id,
    // while no id returns in another round. The quote in the pattern limits it to strings that
    // begin with such an id.
    return (stored[index % stored.length] ?? '').replaceAll(/"(msg|toolu)_/g, `"$1_${round}_`);
  });
}
