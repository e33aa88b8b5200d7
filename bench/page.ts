/** Whether the page stays instant: with twelve agents that write at once, and in a very long conversation. */
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { DatabaseService } from '../main/src/database';
import { projectWithSession } from '../test/builders/projectWithSession';
import { median, report } from './tools/measure';
import { measureProgram } from './tools/program';

const FRAME_MS = 1000 / 60;
const AGENTS = 12;
const KEYS = 100;
const ROUNDS = 4;
const CHATS_OF_A_LENGTH = 5;
const [SHORT, LONG] = [50, 50_000];

await measureProgram({ speak: talk, prepare: makeChats }, async ({ page }, chats) => {
  await measureLongChats(page);
  await measureAtWork(page, chats);
});
process.exit();

/** An agent that writes as fast as the quickest models, and goes on for longer than we measure. */
async function* talk(): AsyncIterable<string> {
  for (let word = 0; word < 6000; word++) {
    yield word % 60 === 59 ? '\n\n' : `word${word} `;
    await wait(10);
  }
}

async function measureLongChats(page: Page): Promise<void> {
  await page.getByRole('button', { name: /^\d+ more$/ }).click(); // the rail shows only the newest at first
  await wait(3000); // until the program has done what it puts off at its start
  const times: Record<number, number[]> = { [SHORT]: [], [LONG]: [] };
  for (let chat = 0; chat < CHATS_OF_A_LENGTH; chat++) {
    for (const length of [SHORT, LONG]) {
      times[length]?.push(await page.evaluate(open, `${length} messages, ${chat}`));
    }
  }
  const [short = [], long = []] = [times[SHORT], times[LONG]];
  report(`opening a chat of ${LONG} messages, against one of ${SHORT}`, median(long), median(short), 1.5);
}

async function measureAtWork(page: Page, chats: readonly string[]): Promise<void> {
  const atRest = await measureUse(page);
  await page.evaluate(async (ids) => {
    for (const id of ids) await window.desktopApi.panels.continue(id, 'Tell a story.');
  }, chats);
  await page.waitForFunction((count) => document.querySelectorAll('.rail .st-run').length === count, AGENTS);
  await wait(2000);
  const atWork = await measureUse(page);

  const circumstances = `with ${AGENTS} agents writing, at the 95th percentile`;
  const restingKey = Math.max(late(atRest.keys), FRAME_MS); // whether one is faster than a frame is chance
  report(`a key, ${circumstances}, against none`, late(atWork.keys), restingKey, 1.5);
  report(`another session, ${circumstances}, against a frame`, late(atWork.switches), FRAME_MS, 6);
}

/** How long keys take until they are painted, and how long the way to another session takes. */
async function measureUse(page: Page): Promise<{ keys: number[]; switches: number[] }> {
  await page.evaluate(open, 'Agent 0');
  await page.locator('.composer-in textarea:visible').focus();
  await page.evaluate(watchKeys);
  for (let key = 0; key < KEYS; key++) {
    await page.keyboard.press('a');
    await wait(40 + (key % 16)); // at every moment of a frame
  }
  const keys = await page.evaluate(() => (window as unknown as { keyTimes: number[] }).keyTimes);

  const switches: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    for (let agent = 0; agent < AGENTS; agent++) {
      switches.push(await page.evaluate(open, `Agent ${agent}`));
      await wait(100);
    }
  }
  return { keys, switches: switches.slice(AGENTS) }; // the first time a conversation is also read
}

/** The 95th percentile. */
function late(times: readonly number[]): number {
  return times.toSorted((one, other) => one - other)[Math.floor(times.length * 0.95)] ?? 0;
}

/** Runs in the page. Answers how long after the click the conversation stands there. */
async function open(name: string): Promise<number> {
  const item = [...document.querySelectorAll<HTMLElement>('.rail .item')].find(
    (one) => one.querySelector('b')?.textContent === name,
  );
  const start = performance.now();
  item?.click();
  const isThere = () => {
    const shown = [...document.querySelectorAll<HTMLElement>('h1, .chat .row')].filter(
      (one) => one.offsetParent,
    );
    return shown[0]?.textContent === name && shown.length > 1;
  };
  do await new Promise(requestAnimationFrame);
  while (!isThere());
  await new Promise((painted) => setTimeout(painted));
  return performance.now() - start;
}

/** Runs in the page. From the press to the end of the frame that shows it; the browser itself tells only 8 ms apart. */
function watchKeys(): void {
  const keyTimes: number[] = [];
  const isWatched = 'keyTimes' in window;
  Object.assign(window, { keyTimes });
  if (isWatched) return;
  const { port1, port2 } = new MessageChannel();
  const pressedAt: number[] = [];
  port1.onmessage = () => {
    const now = performance.now();
    const times = (window as unknown as { keyTimes: number[] }).keyTimes;
    for (const pressed of pressedAt.splice(0)) times.push(now - pressed);
  };
  const press = ({ timeStamp }: Event) => {
    requestAnimationFrame(() => {
      pressedAt.push(timeStamp);
      port2.postMessage('painted');
    });
  };
  addEventListener('keydown', press, true);
}

/** Sessions whose agents will write, and others with a past. Answers the chats of the first. */
function makeChats(records: DatabaseService, repository: string): string[] {
  const db = records.getDb();
  const { addSession } = projectWithSession(db, { path: repository });
  const addChat = (name: string, messages: number) => {
    const { id: sessionId } = addSession({ name, worktree_path: repository, in_place: true });
    db.prepare("UPDATE sessions SET substrate = 'sdk' WHERE id = ?").run(sessionId);
    const id = randomUUID();
    const metadata = { createdAt: '', lastActiveAt: '', position: 0 };
    const state = { isActive: true, hasBeenViewed: true, customState: {} };
    records.createPanel({ id, sessionId, type: 'claude', title: 'Chat', state, metadata });
    const markers = db.prepare(
      'INSERT INTO prompt_markers (session_id, panel_id, prompt_text, output_index) VALUES (?, ?, ?, ?)',
    );
    const said = JSON.stringify({
      type: 'assistant',
      message: { content: [{ type: 'text', text: 'It depends on what you want to do with it. '.repeat(8) }] },
    });
    db.transaction(() => {
      for (let turn = 0; turn < messages / 2; turn++) {
        markers.run(sessionId, id, `Question ${turn}`, turn);
        records.addPanelOutput(id, 'json', said);
      }
    })();
    return id;
  };
  for (const length of [SHORT, LONG]) {
    for (let chat = 0; chat < CHATS_OF_A_LENGTH; chat++) addChat(`${length} messages, ${chat}`, length);
  }
  return Array.from({ length: AGENTS }, (_, agent) => addChat(`Agent ${agent}`, SHORT));
}
