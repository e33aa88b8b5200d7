/*
 * Follows a person who reads a spec at a gate, leaves notes on it, asks for changes and approves
 * the new text. The idea and the planner run are set up over rpc, and the rest goes through the
 * window. The scripted model hands in a revised document once it is shown the notes. On the way
 * the test reloads the page and makes the database refuse a note, to check that typed text is not
 * lost.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3';
import { expect, test } from 'vitest';
import { eventually } from '../builders';
import { agentAtWork } from './agentAtWork';
import { axeFaults } from './axeFaults';

/**
 * The last paragraph contains inline code and repeats the words "of its own", so a note on it
 * spans several pieces of text and cannot be placed by a search for those words.
 */
const SPEC = `## Idea spec

A ticket is a small signed text.

Every sailing has a \`key\` of its own. It has a key of its own for a day.`;

test('at a gate a person reads the plan, notes what should change, and decides on the new text', {
  timeout: 180_000,
}, async () => {
  const asked: string[] = [];
  const { page, rpc, projectId, dataDirectory } = await agentAtWork(({ body }) => {
    const said = JSON.stringify(body.messages);
    // Only a request that carries the first note and has no tool result yet gets the revised
    // document. Everything else is told "done", which also ends the turn after the tool has
    // answered.
    if (!said.includes('until it docks') || said.includes('tool_result')) return 'done';
    asked.push(said);
    const revisedDocument = '## Idea spec\n\nThe key lives until the ship docks.';
    return [{ type: 'tool', name: 'StructuredOutput', input: { revisedDocument } }];
  });
  const idea = { projectId, entityType: 'idea', title: 'Offline tickets', body: SPEC } as const;
  const { taskId: ideaId } = await rpc.tasks.create.mutate(idea);
  const sessionId = await page.evaluate(async (project) => {
    const { createQuick } = window.desktopApi.sessions;
    const session = await createQuick({ projectId: project, branchName: 'plan', substrate: 'sdk' });
    return (session.success && session.data?.sessionId) || '';
  }, projectId);
  const workflows = await rpc.workflows.list.query({ projectId });
  const workflowId = workflows.find(({ name }) => name === 'planner')?.id ?? '';
  await rpc.runs.start.mutate({ workflowId, projectId, sessionId, ideaIds: [ideaId] });

  await page.getByRole('navigation', { name: 'Sessions' }).getByText('Approve idea').click();
  await page.getByRole('tab', { name: 'Spec' }).click();
  const sheet = page.getByRole('tabpanel', { name: 'Spec' });
  const text = sheet.getByRole('document', { name: 'Offline tickets' });
  // Three clicks select the whole paragraph, as they do in a browser.
  await text.getByText('Every sailing').click({ clickCount: 3 });
  await sheet.getByRole('button', { name: 'Note' }).click();
  await page.keyboard.type('It should live until it docks.');
  await page.reload();
  const field = sheet.getByRole('textbox');
  expect(await field.inputValue()).toBe('It should live until it docks.');
  const records = new Database(join(dataDirectory, 'sessions.db'));
  // A second connection to the program's own database adds a trigger that aborts each new comment
  // with the message "full". That message must reach the person, and the text must stay in the
  // field.
  records.exec(
    `CREATE TRIGGER full BEFORE INSERT ON feedback_comments BEGIN SELECT RAISE(ABORT, 'full'); END`,
  );
  await field.press('Enter');
  await page.getByRole('status').getByText('full').waitFor();
  expect(await field.inputValue()).toBe('It should live until it docks.');
  // With the trigger gone the same key saves the note. exec returns the database, so the
  // connection can be closed in the same breath.
  records.exec('DROP TRIGGER full').close();
  await field.press('Enter');
  await sheet.getByText('Not sent yet').waitFor();

  // The same without a mouse, on the first paragraph.
  await text.focus();
  await page.keyboard.press('j');
  await page.keyboard.press('j');
  await page.keyboard.press('c');
  await page.keyboard.type('Say who signs it.');
  await sheet.getByRole('button', { name: 'Edit' }).click(); // whoever goes on to another note leaves this one behind
  await page.keyboard.press('Escape');
  await sheet.getByRole('button', { name: 'Send 2 notes, ask for changes' }).waitFor();
  // Each note is marked where its selection ends. For the last paragraph that is the piece after
  // the inline code.
  expect(await sheet.locator('.anchor.end').allInnerTexts()).toEqual([
    'A ticket is a small signed text.',
    ' of its own. It has a key of its own for a day.',
  ]);
  expect(await axeFaults(page)).toEqual([]);

  await page.waitForTimeout(400); // before that, nobody can have read the answers
  await page.keyboard.press('2');
  await text.getByText('The key lives until the ship docks.').waitFor();
  // Two marks, one for each note, though the model was asked for a single revision.
  await eventually(() => sheet.getByText('Changed in round 1').count()).toBe(2);
  // The request was picked out by the first note, so finding the second in it shows that both were
  // sent together.
  expect(asked[0]).toContain('Say who signs it.');

  await sheet.getByRole('button', { name: 'Approve' }).click();
  await sheet.getByRole('button', { name: 'Approve' }).waitFor({ state: 'detached' });
  // The gate may not leave an open review item behind once its button is gone.
  expect(await rpc.reviewItems.list.query({ projectId, status: 'pending' })).toEqual([]);
});
