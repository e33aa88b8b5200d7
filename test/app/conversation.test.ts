/*
 * Reads and uses the conversation view as a person would, mostly from the keyboard. Some tests
 * have a scripted agent at work; another writes a long history straight into the database before
 * the program starts. Two helpers find the screen in front and turn its rows into plain lines.
 * With them the tests compare what is shown before and after a reload, while older turns come in,
 * after a crash and when the window closes.
 */
import { dirname, join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { eventually, migratedDatabaseService, projectWithSession } from '../builders';
import { answersToolCall } from '../model/scriptedModel';
import { startApp } from '.';
import { agentAtWork } from './agentAtWork';
import { axeFaults } from './axeFaults';

/**
 * Screens that are not in front stay in the page with the hidden attribute. Without this filter a
 * search could find rows or fields of another one.
 */
const open = (page: Page) => page.locator('.screen:not([hidden])');

/** The rows of the open conversation, as a person reads them. */
const rows = async (page: Page) =>
  (await open(page).locator('.chat .row').allInnerTexts()).map((text) => text.replace(/\s+/g, ' ').trim());

test('a person starts an agent, allows what it asks for and says more meanwhile, from the keyboard alone', async () => {
  const { page } = await agentAtWork((request) => {
    const said = JSON.stringify(request.body.messages);
    // The stars are markup. Further down the row must read “It is wet.”, so the answer has to be
    // shown formatted.
    if (said.includes('Water it')) return 'It is **wet**.';
    const write = { type: 'tool', name: 'Bash', input: { command: 'touch tea.txt' } } as const;
    return answersToolCall(request) ? 'It grows.' : [{ type: 'text', text: 'I plant it.' }, write];
  });
  const { keyboard } = page;

  await page.getByRole('navigation', { name: 'Sessions' }).hover(); // where the pointer is forgotten
  await keyboard.press('Control+n');
  await page.getByRole('dialog').waitFor();
  await keyboard.type('Plant tea. Ask me before you water it.');
  await keyboard.press('Enter');
  await open(page).getByRole('heading', { name: 'Plant tea', exact: true }).waitFor();
  const ask = page.locator('.ask-card.live');
  await ask.getByText('touch tea.txt').waitFor();
  await page.getByRole('heading', { name: 'needs you' }).waitFor();
  expect(await axeFaults(page)).toEqual([]);

  await keyboard.press('Control+Shift+Backquote');
  await page.locator('.xterm-helper-textarea').waitFor();
  // A terminal takes most keys for itself. F6 leads out of it first, so that the next shortcut
  // reaches the program.
  await keyboard.press('F6');
  await keyboard.press('Control+j'); // from the terminal back to what is asked
  await eventually(() => ask.evaluate((card) => card === document.activeElement)).toBe(true);
  await keyboard.type('Water it'); // which is no answer
  await keyboard.press('Enter');
  await page.getByText('sent when this turn ends').waitFor();
  await keyboard.type('And the'); // a draft that is not sent
  await eventually(async () => {
    await keyboard.press('Alt+1'); // which counts once the answers could be read
    return ask.count();
  }).toBe(0);
  // The order is that of the talk: the message sent during the turn stands after that turn's
  // answer. The same list is used again after the reload, so the stored conversation has to read
  // like the live one.
  const conversation = [
    expect.stringMatching(/Plant tea\. Ask me before you water it\.$/),
    'I plant it.',
    expect.stringMatching(/^Ran touch tea\.txt/),
    'It grows.',
    expect.stringMatching(/Water it$/),
    'It is wet.',
  ];
  await eventually(() => rows(page)).toEqual(conversation);

  await page.reload();
  await eventually(() => rows(page)).toEqual(conversation);
  const field = open(page).locator('.composer-in textarea');
  await field.focus();
  await keyboard.type(' sun?');
  // “And the” was typed before the reload and never sent. The draft must have been kept, with the
  // new letters added at its end.
  expect(await field.inputValue()).toBe('And the sun?');
  // The agent has made tea.txt in its folder, so two letters after the @ are enough to be offered
  // it. Tab takes it and leaves a space behind, ready for the next word.
  await keyboard.type(' @te');
  await page.getByRole('option', { name: 'tea.txt' }).waitFor();
  await keyboard.press('Tab');
  expect(await field.inputValue()).toBe('And the sun? @tea.txt ');

  // The event is made inside the page, which spares the test the real clipboard. The content is no
  // picture; the type given to the file is what marks it as one.
  await field.evaluate((element) => {
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File(['leaves'], 'tea.png', { type: 'image/png' }));
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
  });
  await page.getByText('pasted picture').waitFor();
});

test('a long conversation opens at its end, finds what was said at its beginning, and loses no message', async () => {
  const records = migratedDatabaseService();
  const db = records.getDb();
  const { session } = projectWithSession(db);
  const panel = {
    id: 'chat',
    sessionId: session.id,
    type: 'claude' as const,
    title: 'Chat',
    state: { isActive: true, hasBeenViewed: true, customState: {} },
    metadata: { createdAt: '', lastActiveAt: '', position: 0 },
  };
  records.createPanel(panel);
  // One transaction for 1,500 questions and as many answers. Committing them one by one would take
  // far longer.
  db.transaction(() => {
    for (let turn = 0; turn < 1500; turn++) {
      records.addPanelPromptMarker('chat', `Question ${turn}`, turn);
      // Repeating the sentence makes the rows high enough to scroll. The word to be searched for
      // stands in turn 7 alone, far from the end where the chat opens, and with markup around it.
      const content = [
        { type: 'text', text: turn === 7 ? 'The *albatross* answer.' : `Answer ${turn}. `.repeat(40) },
      ];
      records.addPanelOutput('chat', 'json', JSON.stringify({ type: 'assistant', message: { content } }));
    }
    db.prepare("UPDATE sessions SET last_viewed_at = '2026-03-01 12:00:00'").run();
    // The last look was at 12:00, and questions 0 to 1498 are set to an hour earlier. Question
    // 1499 keeps the time at which it was written, so the line about being away belongs right
    // before it.
    const readBefore =
      "UPDATE prompt_markers SET timestamp = '2026-03-01 11:00:00' WHERE output_index < 1499";
    db.prepare(readBefore).run();
    db.prepare("UPDATE session_outputs SET timestamp = '2026-03-01 11:00:00'").run();
  })();
  records.close();

  const { page } = await startApp({ dataDirectory: dirname(db.name) });
  await page.getByRole('button', { name: session.name }).click();
  await open(page).getByText('Question 1499').waitFor();
  await eventually(async () => (await rows(page)).slice(-3)).toEqual([
    expect.stringMatching(/While you were away, /),
    expect.stringMatching(/Question 1499$/),
    expect.stringMatching(/^Answer 1499/),
  ]);
  // The history has about 3,000 rows, and only a few at its end may be in the page at first.
  expect(await open(page).locator('.chat .row').count()).toBeLessThan(60);

  // What one reads stays in place while older turns come in above it.
  const chat = open(page).locator('.chat');
  const distanceToEnd = () =>
    chat.evaluate(({ scrollHeight, clientHeight, scrollTop }) => scrollHeight - clientHeight - scrollTop);
  await chat.hover();
  // A turn of the wheel first, as a person would do it, and a wait until the chat has really left
  // its end. After that the jump towards the top is made.
  await page.mouse.wheel(0, -500);
  await eventually(distanceToEnd).toBeGreaterThan(100);
  await chat.evaluate((element) => element.scrollTo(0, 300));
  // A negative value means that the first row is cut by the upper edge. Its exact offset is then
  // kept, which tells more than the row alone.
  await eventually(async () => (await firstInSight(page)).at).toBeLessThan(0);
  const first = await firstInSight(page);
  // It was set to 300. A value above 1,000 shows that older turns were put in above, and the same
  // row at the same offset shows that the reader saw nothing move.
  await eventually(() => chat.evaluate((element) => element.scrollTop)).toBeGreaterThan(1000);
  await eventually(() => firstInSight(page)).toEqual(first);

  await page.keyboard.press('Control+f');
  await page.keyboard.type('albatross');
  await page.getByText('1 of 1').waitFor();
  await eventually(() => open(page).getByText('albatross').isVisible()).toBe(true);

  const field = open(page).locator('.composer-in textarea');
  await field.fill('Is it a bird?'); // which nobody can answer: there is no such project
  // Sending and typing on happen within one call in the page. From outside, the refusal could be
  // back before the next letters are typed.
  await field.evaluate(async (element) => {
    element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    await Promise.resolve(); // the field is empty then, and the refusal on its way
    document.execCommand('insertText', false, 'Or a golfer?');
  });
  await page.getByText('Nothing is left of this project').waitFor();
  // The refused message returns ahead of what was typed meanwhile, with an empty line between, so
  // neither text is lost.
  expect(await field.inputValue()).toBe('Is it a bird?\n\nOr a golfer?');
});

const firstInSight = (page: Page) =>
  open(page)
    .locator('.chat')
    .evaluate((chat) => {
      const { top } = chat.getBoundingClientRect();
      // The first row that reaches more than one pixel below the upper edge, so one that merely
      // touches it is passed over. With the edge at 100 and a row from 60 to 180, 180 is more than
      // 101 and the offset is 60 - 100 = -40.
      const row = [...chat.querySelectorAll('.row')].find(
        (one) => one.getBoundingClientRect().bottom > top + 1,
      );
      return { text: row?.textContent, at: Math.round((row?.getBoundingClientRect().top ?? 0) - top) };
    });

test('what an agent is writing shows in a chat that is opened meanwhile, and outlives the program', async () => {
  const text = 'It needs some wat';
  const { page, say, crash, dataDirectory } = await agentAtWork(() => [
    { type: 'text', text, breaksOff: true },
  ]);
  await say('Plant tea');
  const db = new Database(join(dataDirectory, 'sessions.db'), { readonly: true });
  // A second connection, for reading only, waits until the unfinished text is in the database.
  // Without this wait the crash could come before it was stored.
  await eventually(() => db.prepare('SELECT text FROM unfinished_texts').pluck().get()).toBe(text);
  db.close();
  await page.reload(); // which learns of the session
  await page.getByRole('navigation', { name: 'Sessions' }).getByText('grow-tea').click();
  await open(page).getByText(text).waitFor();

  const next = await crash();
  await next.page.getByRole('button', { name: 'Go on' }).waitFor();
  // The model never finished the sentence, so what the new program shows must come from the stored
  // text.
  await open(next.page).getByText(text).waitFor();
});

test('a window that closes while an agent works asks first, and reloads without a question', async () => {
  let isAtWork = false;
  const { page, say } = await agentAtWork(() => {
    isAtWork = true;
    return [{ type: 'tool', name: 'Bash', input: { command: 'touch tea.txt' } }];
  });
  // Playwright dismisses dialogs by itself as long as nobody listens. This empty listener stops
  // that and leaves the dialog to the program.
  page.on('dialog', () => {}); // the program answers it
  await say('Plant tea');
  // From here the agent is in the middle of a turn, which the question depends on.
  await eventually(() => isAtWork).toBe(true);
  await page.reload();
  // Once the bridge is in the window again the reload is over. It has to get there with no
  // question in the way.
  await page.waitForFunction(() => 'desktopRpc' in window);
  // With this option the page may object to being closed, and the call does not wait for the end.
  // That leaves time to read the question and answer it.
  await page.close({ runBeforeUnload: true });
  await page.getByText('Agents are still at work in “grow-tea”.').waitFor();
  await page.getByRole('button', { name: 'Quit anyway' }).click();
  await eventually(() => page.isClosed()).toBe(true);
});
