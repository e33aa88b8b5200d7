/** What it costs until a card stands before a person, and to keep many agents and old items waiting. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { DatabaseService } from '../main/src/database/database';
import { buildApprovalCreatedEvent } from '../main/src/orchestrator/approvalListing';
import { type ApprovalRequest, ApprovalRouter } from '../main/src/orchestrator/approvalRouter';
import { HumanStepManager } from '../main/src/orchestrator/humanStepManager';
import { selectInbox } from '../main/src/orchestrator/inbox/inboxList';
import { routePreToolUseThroughApprovalRouter } from '../main/src/orchestrator/permissionModeMapper';
import { ReviewItemRouter } from '../main/src/orchestrator/reviewItemRouter';
import { approvalEvents, emitGuarded } from '../main/src/orchestrator/rpc/events';
import { median, report, time, timeAsync } from './tools/measure';

/**
 * Drives the approval router, the inbox query and the human gates directly on a temporary
 * database. Approvals are asked for and answered in code, and the times are set against bare
 * inserts, a fixed limit or a smaller table. All four measurements share the database and the
 * routers, and their order matters: the inbox measurement empties the item table and fills it with
 * the rows beside which the gates are then measured.
 */
const INPUT = { command: 'npm test' };

const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
const service = new DatabaseService(join(folder, 'inbox.db'));
service.initialize();
const db = service.getDb();
const projectId = service.createProject('Bench', '/bench').id;
// The run "run" handles one request at a time; "crowded" holds the 200 that wait together.
db.exec(`
  INSERT INTO workflows (id, name) VALUES ('flow', 'sprint');
  INSERT INTO workflow_runs (id, workflow_id, project_id, status)
    VALUES ('run', 'flow', ${projectId}, 'running'), ('crowded', 'flow', ${projectId}, 'running')`);
ReviewItemRouter.initialize(db);
const approvals = ApprovalRouter.initialize(db);
// Passes each new approval on as the event that measureCards waits for, so building that event is
// part of the measured time.
approvals.on('approvalCreated', (request: ApprovalRequest) =>
  emitGuarded(approvalEvents, 'created', buildApprovalCreatedEvent(request, db)),
);
try {
  await measureCards();
  await measureWaiting();
  measureInbox();
  await measureGates();
} finally {
  service.close();
  rmSync(folder, { recursive: true, force: true });
}

async function measureCards(): Promise<void> {
  const cards: number[] = [];
  for (let call = 0; call < 300; call++) {
    const start = performance.now();
    // Registered before the request is made, so that its event cannot slip by.
    approvalEvents.once('created', () => cards.push(performance.now() - start));
    // Not awaited yet, because the answer comes from the respond call below. Awaiting it here
    // would block for good.
    const answer = routePreToolUseThroughApprovalRouter(
      { tool_name: 'Bash', tool_input: INPUT },
      'run',
      'Bench',
    );
    // The first pending request is the one just made, as each round awaits its answer before the
    // next begins.
    await approvals.respond(approvals.getPending()[0]!.id, { behavior: 'allow' });
    await answer;
  }

  const approval = db.prepare(`
    INSERT INTO approvals (id, run_id, tool_name, tool_input_json, tool_use_id) VALUES (?, 'run', 'Bash', ?, 't')`);
  const item = db.prepare(`
    INSERT INTO review_items (id, project_id, run_id, kind, blocking, title, payload_json)
    VALUES (?, ?, 'run', 'permission', 1, 'Permission: Bash', ?)`);
  const event = db.prepare(`
    INSERT INTO entity_events (entity_type, entity_id, seq, kind, actor, run_id, changes_json)
    VALUES ('review_item', ?, 1, 'created', 'orchestrator', 'run', '[]')`);
  // Writes the three rows of a card in one transaction, without any router. This is the baseline
  // for the time to a card.
  const insertBare = db.transaction((id: string) => {
    approval.run(id, JSON.stringify(INPUT));
    item.run(id, projectId, JSON.stringify(INPUT));
    event.run(id);
  });
  const bare = Array.from({ length: 300 }, (_, number) => time(() => insertBare(`bare ${number}`)));
  // Settles what the bare inserts left open, so the later measurements do not meet it as pending.
  db.exec(`UPDATE approvals SET status = 'approved'; UPDATE review_items SET status = 'resolved'`);
  report('from the hook to the card, against the bare rows', median(cards), median(bare), 5);
}

async function measureWaiting(): Promise<void> {
  // The promises are kept and awaited at the end, since they stay open until a decision or the
  // clearing.
  const calls = Array.from({ length: 200 }, () =>
    approvals.requestApproval('crowded', 'Read', INPUT, () => {}),
  );
  let latest = 0;
  let expected = performance.now() + 5;
  const clock = setInterval(() => {
    // A tick due at 105 ms that runs at 112 ms is 7 late. The next one is expected from now on, so
    // a delay is not counted twice.
    latest = Math.max(latest, performance.now() - expected);
    expected = performance.now() + 5;
  }, 5);
  const delays: number[] = [];
  for (let decision = 0; decision < 20; decision++) {
    // Starts afresh for each decision. The pause of 100 ms then leaves room for about 20 ticks,
    // which also catch work that goes on after respond has returned.
    latest = 0;
    await approvals.respond(approvals.getPending()[0]!.id, { behavior: 'allow' });
    await pause(100);
    delays.push(latest);
  }
  clearInterval(clock);
  // Twenty of the 200 have been answered; this releases the other 180. Without it the wait below
  // would not end.
  approvals.clearPendingForRun('crowded');
  await Promise.all(calls);
  // Of all of them, the worst would tell what else this computer was busy with.
  report('the latest that anything runs after a decision, beside 200 waiting calls', median(delays), 10, 1);
}

function measureInbox(): void {
  const insert = db.prepare(`
    INSERT INTO review_items (id, project_id, kind, status, title, body) VALUES (?, ?, 'finding', ?, 'T', ?)`);
  const body = 'Reading the tests before I change anything. '.repeat(10);
  // One transaction for all rows of a status. The ids are made of status and number, so a status
  // can be filled once.
  const fill = db.transaction((status: string, count: number) => {
    for (let number = 0; number < count; number++) insert.run(`${status} ${number}`, projectId, status, body);
  });
  const list = () => {
    // Twenty rounds without timing warm up the query before the 50 that count.
    for (let round = 0; round < 20; round++) selectInbox(db, { projectId, status: 'pending' });
    return median(
      Array.from({ length: 50 }, () => time(() => selectInbox(db, { projectId, status: 'pending' }))),
    );
  };
  db.exec('DELETE FROM review_items');
  fill('pending', 100);
  // Taken before the settled items are added. Both lists hold the same 100 pending items, so the
  // difference is the cost of the rows to be passed over.
  const fresh = list();
  fill('resolved', 20_000);
  report('an inbox with 20,000 settled items, against one without', list(), fresh, 2);
}

/** From the end of a step to the card at which its run waits. */
async function measureGates(): Promise<void> {
  const gates = HumanStepManager.initialize(db);
  const open = async () => {
    const durations: number[] = [];
    for (let round = 0; round < 100; round++) {
      let gate: string | null = null;
      // Only the opening is timed. The gate is approved afterwards so that the run can wait at the
      // next one.
      durations.push(await timeAsync(async () => (gate = await gates.openHumanGate('run', 'look', 'Look'))));
      if (!gate) throw new Error('The run does not wait.');
      await gates.resolveHumanGate('run', gate, 'user', 'approve');
    }
    return median(durations);
  };
  // Runs beside the items that measureInbox has left. The table is then cut to 200 rows and the
  // same hundred gates are measured again as the baseline.
  const crowded = await open();
  db.exec('DELETE FROM review_items WHERE rowid NOT IN (SELECT rowid FROM review_items LIMIT 200)');
  report('a gate beside 20,000 items, against one beside 200', crowded, await open(), 2);
}
