/*
 * Plays a long day in ninety seconds: twelve scripted agents keep asking to run commands while
 * random deeds switch sessions, type, open diffs and answer asks by key. Two records are kept
 * meanwhile: approvals as the rpc events report them, and the waiting count that a timer in the
 * page reads off the rail. After each deed the visible chat must stand at its end. When the time
 * is up, the two records are compared to find hidden asks, and no key may have answered an ask
 * that was out of sight.
 */
import { expect, test } from 'vitest';
import type { PendingApproval } from '../../shared/types/approvals';
import { eventually } from '../builders';
import { agentAtWork } from './agentAtWork';

const AGENTS = 12;
/** Enough for what happens in about three hours. */
const PLAYED_MS = 90_000;
/** An ask that nobody shows stays hidden for longer, however busy the machine is. */
const HIDDEN_AT_MOST_MS = 5000;
const AT_END_PX = 40;

test('in a long day with twelve agents no key answers what one does not see, no ask hides, and chats keep their end', async () => {
  const random = repeatable(7);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T;
  let isOver = false;
  let calls = 0;
  const { page, rpc, projectId } = await agentAtWork(({ body }) => {
    if (isOver || !body.tools?.length) return 'That is all.';
    const text = 'The tea grows in the shade of the old wall. '.repeat(1 + Math.floor(random() * 20));
    // A number of its own for each command lets an ask on the page be matched with the approval
    // that the events report.
    const command = `touch cup-${++calls}.txt`;
    return {
      blocks: [
        { type: 'text', text },
        { type: 'tool', name: 'Bash', input: { command } },
      ],
      delayMs: random() * 1500,
    };
  });

  const asked = new Map<string, PendingApproval & { at: number }>();
  const decided = new Map<string, number>();
  rpc.events.onApprovalCreated.subscribe(undefined, {
    onData: (approval) => void asked.set(approval.id, { ...approval, at: Date.now() }),
  });
  rpc.events.onApprovalDecided.subscribe(undefined, {
    onData: ({ approvalId }) => void decided.set(approvalId, Date.now()),
  });
  await page.evaluate(watchAsks);
  // The numbers go along as an argument because only the function's source reaches the page, where
  // this module's constants do not exist.
  await page.evaluate(startAgents, [projectId, AGENTS] as const);
  await eventually(() => asked.size).toBeGreaterThan(AGENTS / 2);

  const names = Array.from({ length: AGENTS }, (_, agent) => `pot-${agent}`);
  const rail = page.getByRole('navigation', { name: 'Sessions' });
  const goTo = async (name: string) => {
    await page.keyboard.press('Control+k');
    await page.keyboard.type(name);
    await page.getByRole('option', { name }).first().click();
  };
  await goTo(pick(names));
  const field = page.locator('.composer-in textarea:visible');

  const answeredUnseen: unknown[] = [];
  const answer = async () => {
    // Read before the key is pressed, since the answer may take the ask off the page.
    const inSight = await page.evaluate(answersInSight);
    const before = new Set(decided.keys());
    await page.keyboard.press(pick(['Alt+1', 'Alt+1', 'Alt+2']));
    // What the key has sent is answered before this is.
    for (let question = 0; question < 2; question++) await rpc.approvals.listPending.query();
    // Whatever was decided since the key press is put down to it. An approval without a known cup
    // counts as unseen.
    for (const id of [...decided.keys()].filter((one) => !before.has(one))) {
      const cup = asked.get(id)?.payloadPreview.match(/cup-\d+/)?.[0] ?? '';
      if (!inSight.includes(cup)) answeredUnseen.push({ cup, inSight });
    }
  };
  // Four of the nine entries are answers, so these come up in about 44 of 100 picks.
  const deeds: (() => Promise<unknown>)[] = [
    ...[answer, answer, answer, answer],
    () => goTo(pick(names)),
    () => page.keyboard.press('Control+j'),
    () => rail.hover(),
    async () => {
      await field.focus();
      await page.keyboard.type('And then water the tea, but not too much', { delay: 40 });
    },
    async () => {
      await page.getByRole('tab', { name: 'Diff' }).locator('visible=true').click();
      await page.waitForTimeout(random() * 1500);
      await page.keyboard.press('b');
    },
  ];
  for (const end = Date.now() + PLAYED_MS; Date.now() < end; ) {
    await pick(deeds)();
    await eventually(() => page.evaluate(distanceToEnd)).toBeLessThanOrEqual(AT_END_PX);
  }
  isOver = true;

  expect(answeredUnseen).toEqual([]);
  expect(decided.size).toBeGreaterThan(AGENTS / 2);
  const { sights, longestPauseMs } = await page.evaluate(() => window.askWatch);
  const patienceMs = HIDDEN_AT_MOST_MS + longestPauseMs;
  // A sight fails when the rail counted fewer sessions than were surely waiting. With no pause the
  // margin is 5000 ms on both sides: at 20000 an ask counts if it came before 15000 and was
  // decided after 25000 or not at all. Two asks of one session count once.
  const hidden = sights.filter(({ at, count }) => {
    const waiting = [...asked.values()].filter(
      (ask) => ask.at + patienceMs < at && (decided.get(ask.id) ?? Infinity) > at + patienceMs,
    );
    return count < new Set(waiting.map(({ sessionName }) => sessionName)).size;
  });
  expect(hidden).toEqual([]);
}, 300_000);

declare global {
  interface Window {
    /** How many the rail said were waiting, and for how long the page stood still. */
    askWatch: { sights: { at: number; count: number }[]; longestPauseMs: number };
  }
}

/** The same numbers in each run of the test. */
function repeatable(seed: number): () => number {
  let state = seed;
  return () => {
    // The product stays below 2^53, so it is exact. From seed 7 the first state is 337897 and the
    // first result about 0.00016. Results lie strictly between 0 and 1, so pick never runs past
    // its list; a seed of 0 would stay 0.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

// What follows runs in the page.

function watchAsks(): void {
  const watch: Window['askWatch'] = { sights: [], longestPauseMs: 0 };
  window.askWatch = watch;
  let before = Date.now();
  setInterval(() => {
    const at = Date.now();
    // A tick is due every 100 ms, so a gap of 350 ms counts as a pause of 250.
    watch.longestPauseMs = Math.max(watch.longestPauseMs, at - before - 100);
    before = at;
    watch.sights.push({ at, count: Number(document.querySelector('.rail .circled')?.textContent ?? 0) });
  }, 100);
}

async function startAgents([projectId, count]: readonly [number, number]): Promise<void> {
  const { sessions, panels } = window.desktopApi;
  for (let agent = 0; agent < count; agent++) {
    const session = await sessions.createQuick({ projectId, branchName: `pot-${agent}`, substrate: 'sdk' });
    const sessionId = (session.success && session.data?.sessionId) || '';
    const panel = await panels.create({ sessionId, type: 'claude' });
    if (panel.success && panel.data) await panels.continue(panel.data.id, 'Look after the tea');
  }
}

/** The commands whose answers have filled numbers and can be seen. */
function answersInSight(): string[] {
  return [...document.querySelectorAll('.answers.live')].flatMap((answers) => {
    const { left, top, width, height } = answers.getBoundingClientRect();
    // Probes a point at most 10 px from the left edge, halfway down. If something else lies over
    // it, or it is outside the window, the answers do not count as seen.
    const seen = document.elementFromPoint(left + Math.min(width, 20) / 2, top + height / 2);
    const ask = answers.closest('.slip, .ask-card, .call');
    return (seen && answers.contains(seen) && ask?.textContent?.match(/cup-\d+/)?.[0]) || [];
  });
}

function distanceToEnd(): number {
  const chat = [...document.querySelectorAll('.chat')].find((one) => one.checkVisibility());
  // With 2000 px of content, 600 in view and scrolled to 1380, 20 are left. Without a visible chat
  // the answer is 0, which passes.
  return chat ? chat.scrollHeight - chat.clientHeight - chat.scrollTop : 0;
}
