/*
 * Fills a database as a crash would leave it, then starts the program on it and checks what became
 * of each waiting run. Nothing stays in the lists of pending approvals and questions; what a
 * person must still settle is found among the review items, and changes to those reach a
 * subscriber.
 */
import { dirname } from 'node:path';
import { expect, test } from 'vitest';
import { eventually, insertRow, insertRun, migratedDatabaseService } from '../builders';
import { startApp } from '.';

test('after a crash no card leads nowhere, and the page settles what is left', async () => {
  const records = migratedDatabaseService();
  const db = records.getDb();
  const approving = insertRun(db, { status: 'awaiting_review' });
  const asking = insertRun(db, { status: 'awaiting_input' });
  const call = { tool_name: 'Bash', tool_input_json: '{}', tool_use_id: 't' };
  insertRow(db, 'approvals', { ...call, id: 'call', run_id: approving });
  const asked = [{ question: 'Which database?', header: '', multiSelect: false, options: [] }];
  const question = { tool_use_id: 't', questions_json: JSON.stringify(asked) };
  insertRow(db, 'questions', { ...question, id: 'question', run_id: asking });
  insertRow(db, 'review_items', { id: 'finding', project_id: 1, kind: 'finding', title: 'A slow query' });
  records.close();

  // The program gets the directory of that same database file, so the rows above are what it finds
  // at its start.
  const { approvals, questions, reviewItems } = (await startApp({ dataDirectory: dirname(db.name) })).rpc
    .halvoran;
  expect([await approvals.listPending.query(), await questions.listPending.query()]).toEqual([[], []]);
  const open = await reviewItems.list.query({ projectId: 1, status: 'pending' });
  expect(open).toMatchObject([
    { id: 'finding' },
    { run_id: asking, blocking: true, payload: { recoveredQuestions: asked } },
  ]);
  // A question without an answer can't be waved away, while the finding below can be dismissed
  // even after its approval.
  const unanswered = reviewItems.dismiss.mutate({ projectId: 1, reviewItemId: open[1]!.id });
  await expect(unanswered).rejects.toThrow(/^invalid_status: this question still waits/);

  const heard: string[] = [];
  // Waits until the subscription has started; a change made before that could be missing from
  // heard.
  await new Promise<void>((resolve) => {
    const onData = ({ action }: { action: string }) => void heard.push(action);
    reviewItems.onChanged.subscribe({ projectId: 1 }, { onStarted: () => resolve(), onData });
  });
  const finding = { projectId: 1, reviewItemId: 'finding' };
  await reviewItems.approve.mutate(finding);
  await reviewItems.dismiss.mutate(finding);
  await eventually(() => heard).toEqual(['staged', 'dismissed']);
});
