/** What the board costs to read, and its one writer to write through. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseService } from '../main/src/database/database';
import { selectProjectBacklog, selectTaskById } from '../main/src/orchestrator/backlogReadModel';
import { TaskChangeRouter } from '../main/src/orchestrator/taskChangeRouter';
import type { DatabaseLike } from '../shared/types/seams';
import { median, repeat, report, time } from './tools/measure';

const FEW = 100;
/**
 * A hundred times FEW, and a multiple of it, so that the repeated reads of the small board add up
 * to exactly the same number of items.
 */
const MANY = 10_000;
const WRITES = 1000;
const body = 'A line of the specification.\n'.repeat(20);

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
/**
 * Only errors are let through, so that the results stay readable.
 */
const service = new DatabaseService(join(folder, 'backlog.db'), {
  info() {},
  warn() {},
  error: console.error,
  debug() {},
});
try {
  service.initialize();
  await measureList();
  await measureWrites();
} finally {
  service.close();
  rmSync(folder, { recursive: true, force: true });
}

async function measureList(): Promise<void> {
  const [few, many] = [await board(FEW), await board(MANY)];
  // An equal number of statements on both boards shows that none is run per item. A single query
  // for every item would give a difference of thousands.
  const statements = [few, many].map(countStatements);
  const verdict = statements[0] === statements[1] ? 'good' : 'TOO MANY';
  console.log(
    `statements for the list of ${FEW} and ${MANY} items: ${statements.join(' and ')} (equal) ${verdict}`,
  );

  // Both read and keep the same number of items: what is kept costs the memory manager time, in whatever portions.
  const perItem = (projectId: number, items: number) => {
    const readAll = () =>
      Array.from({ length: MANY / items }, () => selectProjectBacklog(service.getDb(), projectId));
    // Milliseconds for 10,000 items, turned into microseconds for one: 20 ms become 20 * 1000 /
    // 10,000 = 2 µs.
    return (time(readAll) * 1000) / MANY;
  };
  const pairs = Array.from({ length: 25 }, () => ({ few: perItem(few, FEW), many: perItem(many, MANY) }));
  const [ofFew, ofMany] = [median(pairs.map((pair) => pair.few)), median(pairs.map((pair) => pair.many))];
  report(`list, per item, of ${MANY} against ${FEW}`, ofMany, ofFew, 1.5, 'µs');
  // Timed only after the lists, when the code that reads the rows is already warm.
  const [inFew, inMany] = [few, many].map(timeOneEpic) as [number, number];
  report(`an epic on a board of ${MANY} against ${FEW}`, inMany, inFew, 1.5, 'µs');
}

/** A project with this many items, every tenth an epic with the nine tasks after it. */
async function board(items: number): Promise<number> {
  const projectId = service.createProject(`Of ${items}`, `/of/${items}`).id;
  // Goes through the real writer, so that the rows come about as they do in the program and not
  // through inserts made up here.
  const router = new TaskChangeRouter(service.getDb());
  let parentEpicId: string | null = null;
  for (let number = 0; number < items; number++) {
    // Item 0 is an epic and items 1 to 9 are its tasks, then item 10 starts the next. Since the
    // first item is an epic, no task is created before there is a parent for it.
    const entityType = number % 10 === 0 ? 'epic' : 'task';
    const created = { actor: 'user', entityType, title: `Item ${number}`, body } as const;
    const lineage = entityType === 'task' ? { parentEpicId } : {};
    // Must be awaited one at a time, because the tasks that follow need the id which the epic gets
    // here.
    const { taskId } = await router.applyChange(projectId, { ...created, ...lineage });
    if (entityType === 'epic') parentEpicId = taskId;
  }
  return projectId;
}

/** Microseconds to read one epic with its tasks. */
function timeOneEpic(projectId: number): number {
  const epicId = selectProjectBacklog(service.getDb(), projectId)[0]!.id;
  const readOften = () => {
    // With 1,000 reads, the milliseconds for all of them are the microseconds for one, so the
    // result needs no conversion.
    for (let reads = 0; reads < 1000; reads++) selectTaskById(service.getDb(), epicId);
  };
  return median(repeat(5, () => time(readOften)));
}

function countStatements(projectId: number): number {
  let count = 0;
  const db = service.getDb();
  const counting: DatabaseLike = {
    name: db.name,
    transaction: (work) => db.transaction(work),
    prepare: (sql) => {
      const prepared = db.prepare(sql);
      const counted =
        (method: 'get' | 'all' | 'run') =>
        (...params: unknown[]) => {
          count += 1;
          return prepared[method](...params);
        };
      // Only these three methods exist on the counted statement. A read model that begins to use
      // another one, such as pluck, fails here until it is added.
      return { get: counted('get'), all: counted('all'), run: counted('run') } as never;
    },
  };
  selectProjectBacklog(counting, projectId); // finds out what the database can do, once
  count = 0;
  selectProjectBacklog(counting, projectId);
  return count;
}

async function measureWrites(): Promise<void> {
  const db = service.getDb();
  const router = new TaskChangeRouter(db);
  const projectId = service.createProject('Writes', '/writes').id;
  // Hands over all writes without waiting for any of them, so the time includes the queue.
  // Promise.all keeps the results in the order of the titles, whichever write finishes first.
  const queueAll = async () => {
    const titles = Array.from({ length: WRITES }, (_, number) => `Task ${number}`);
    const start = performance.now();
    const written = await Promise.all(
      titles.map((title) =>
        router.applyChange(projectId, { actor: 'user', entityType: 'task', title, body }),
      ),
    );
    return { ms: performance.now() - start, written };
  };
  // A warm-up whose time is dropped. It also uses up the numbers TASK-1 to TASK-1000 of this new
  // project.
  await queueAll();
  // Read after the first batch, so growth means that the second batch left something behind, not
  // that the writer was used for the first time.
  const memory = usedMemory();
  const { ms, written } = await queueAll();
  const refs = written.map(({ taskId }) =>
    db.prepare('SELECT ref FROM tasks WHERE id = ?').pluck().get(taskId),
  );
  // The second batch starts where the first ended: index 0 must have TASK-1001 and index 999
  // TASK-2000. A write that overtook another would shift the numbers.
  const isInOrder = refs.every((ref, index) => ref === `TASK-${WRITES + 1 + index}`);
  console.log(`${WRITES} writes queued at once are stored in order: ${isInOrder ? 'good' : 'MIXED UP'}`);
  const grown = usedMemory() / memory;
  console.log(
    `memory afterwards against before: ${grown.toFixed(2)} (at most 1.1) ${grown <= 1.1 ? 'good' : 'GROWN'}`,
  );
  // The plain rows are written only now, into the same project, when the time of the queued ones
  // is already taken.
  report(`${WRITES} queued writes against the same rows alone`, ms, writeRowsAlone(projectId), 5);
}

/** Counter, entity and history, each task in a transaction. */
function writeRowsAlone(projectId: number): number {
  const db = service.getDb();
  // An existing task is the pattern for the copies, so the insert follows the columns of the
  // table, whatever they are. It needs at least one task in the project, which queueAll has left
  // there.
  const task = db.prepare('SELECT * FROM tasks WHERE project_id = ? LIMIT 1').get(projectId) as object;
  const columns = Object.keys(task);
  const insertTask = db.prepare(
    `INSERT INTO tasks (${columns.join(', ')}) VALUES (${columns.map((column) => `@${column}`).join(', ')})`,
  );
  // A stored history entry is used again, so that the plain rows write a text of real size.
  const event = db
    .prepare(`SELECT changes_json FROM entity_events WHERE entity_type = 'task' LIMIT 1`)
    .pluck()
    .get();
  const insertEvent = db.prepare(
    `INSERT INTO entity_events (entity_type, entity_id, seq, kind, actor, changes_json) VALUES ('task', ?, 1, 'created', 'user', ?)`,
  );
  const count = db.prepare(
    `UPDATE task_ref_counters SET next_seq = next_seq + 1 WHERE project_id = ? AND type = 'task'`,
  );
  // Each call of the returned function is a transaction of its own. One transaction around all
  // 1,000 would spare the commits and make the baseline too fast to compare with.
  const write = db.transaction((number: number) => {
    count.run(projectId);
    // The copies differ from their pattern, and from one another, in id and ref.
    insertTask.run({ ...task, id: `row ${number}`, ref: `ROW-${number}` });
    insertEvent.run(`row ${number}`, event);
  });
  return time(() => {
    for (let number = 0; number < WRITES; number++) write(number);
  });
}

function usedMemory(): number {
  // Node offers this function only when started with --expose-gc. Without it the call is skipped,
  // and the number also holds garbage that has not been collected yet.
  globalThis.gc?.();
  return process.memoryUsage().heapUsed;
}
