/** What one turn of a chat costs beside the agent's own work: rows, transactions, and messages to the page. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import type { DatabaseService } from '../main/src/database';
import type { RunningApp } from '../test/app/runningApp';
import { projectWithSession } from '../test/builders/projectWithSession';
import type { ToolCall } from './tools/claude';
import { report } from './tools/measure';
import { measureProgram } from './tools/program';

const TOOL_CALLS = 3;
/** Each call with the words before it and its result; and the prompt, the answer and its end. */
const MESSAGES = 3 * TOOL_CALLS + 3;
/** Until the last row of a turn is written, and the page has read what it shows of it. */
const SETTLING_MS = 3000;

let turns = 0;
let notes = '';
await measureProgram({ speak, prepare: makeChat }, measureTurn);
process.exit();

function* speak(request: string): Iterable<string | ToolCall> {
  if (request.split('"tool_result"').length <= turns * TOOL_CALLS) {
    yield 'Let me look. ';
    yield { name: 'Read', input: { file_path: notes } };
  }
  yield* 'It grows well if it gets some water each day.'.split(/(?<= )/);
}

async function measureTurn({ page, dataDirectory }: RunningApp): Promise<void> {
  await page.addInitScript(countMessages);
  await page.reload();
  await page.locator('.rail .item').first().click();
  await takeTurn(page); // the first one also begins the conversation

  const databaseFile = join(dataDirectory, 'sessions.db');
  const db = new Database(databaseFile);
  countRows(db);
  db.pragma('wal_checkpoint(TRUNCATE)');
  await page.evaluate('counts.clear()');
  await takeTurn(page);
  const rows = db.prepare('SELECT name, COUNT(*) AS count FROM bench_rows GROUP BY name').raw().all();
  const messages = await page.evaluate<[string, number][]>('[...counts]');
  db.close();

  const tell = (what: string, counts: [string, number][], limit: number) => {
    const total = counts.reduce((sum, [, count]) => sum + count, 0);
    report(`${what} of a turn, against what is said in it`, total, MESSAGES, limit, '');
    if (counts.length > 1) console.log(`  ${counts.map(([name, count]) => `${name} ${count}`).join(', ')}`);
  };
  tell('rows', rows as [string, number][], 3.5);
  tell('transactions', [['', countTransactions(`${databaseFile}-wal`)]], 2);
  tell('messages to the page', messages, 4);
}

async function takeTurn(page: Page): Promise<void> {
  turns += 1;
  await page.locator('.composer-in textarea:visible').fill('How is the tea?');
  await page.keyboard.press('Enter');
  await page.waitForFunction((count) => document.body.innerText.split('each day.').length > count, turns);
  await wait(SETTLING_MS);
}

/** Has the database itself count, whoever writes. */
function countRows(db: Database.Database): void {
  const tables = db.prepare("SELECT name FROM pragma_table_list WHERE type = 'table' AND schema = 'main'");
  const names = tables.pluck().all() as string[];
  db.exec('CREATE TABLE bench_rows (name TEXT)');
  for (const name of names.filter((each) => !each.startsWith('sqlite_'))) {
    for (const change of ['INSERT', 'UPDATE', 'DELETE']) {
      db.exec(`CREATE TRIGGER "bench_${name}_${change}" AFTER ${change} ON "${name}"
        BEGIN INSERT INTO bench_rows VALUES ('${name}'); END`);
    }
  }
}

/** The write-ahead log marks the last page of each. */
function countTransactions(logFile: string): number {
  const [fileHeader, frameHeader] = [32, 24];
  const log = readFileSync(logFile);
  const pageSize = log.readUInt32BE(8);
  let transactions = 0;
  for (let frame = fileHeader; frame < log.length; frame += frameHeader + pageSize) {
    if (log.readUInt32BE(frame + 4) > 0) transactions += 1;
  }
  return transactions;
}

/** Runs in the page, whose bridge reads what comes in one JSON text for each crossing. */
function countMessages(): void {
  const counts = new Map<string, number>();
  const { parse } = JSON;
  JSON.parse = (...given) => {
    const value = parse(...given);
    const messages = Array.isArray(value) && value[0]?.kind ? value : [];
    for (const { channel = 'answers' } of messages) counts.set(channel, (counts.get(channel) ?? 0) + 1);
    return value;
  };
  Object.assign(window, { counts });
}

function makeChat(records: DatabaseService, repository: string): void {
  notes = join(repository, 'notes.txt');
  const db = records.getDb();
  const session = { worktree_path: repository, in_place: true };
  const { id: sessionId } = projectWithSession(db, { path: repository, session }).session;
  // Without a question before each call.
  db.prepare("UPDATE sessions SET substrate = 'sdk', agent_permission_mode = 'acceptEdits'").run();
  const metadata = { createdAt: '', lastActiveAt: '', position: 0 };
  const state = { isActive: true, hasBeenViewed: true, customState: {} };
  records.createPanelAndSetActive({ id: 'chat', sessionId, type: 'claude', title: 'Chat', state, metadata });
}
