/*
 * Drives the backlog in the running application as a person would, mostly by keyboard, with a
 * scripted model in place of a real one. Each test starts from an empty project and builds on what
 * its earlier steps have made, so the steps cannot be reordered. Results are read from the page,
 * and from the task list over `rpc` where the page does not show the structure.
 */
import { expect, test } from 'vitest';
import { agentAtWork } from '../../../test/app/agentAtWork';
import { axeFaults } from '../../../test/app/axeFaults';
import { eventually } from '../../../test/builders';
import { answersToolCall } from '../../../test/model/scriptedModel';

test('an idea grows into tasks, and what an agent does to them shows at once', async () => {
  const { page, rpc, projectId, say } = await agentAtWork((request) => {
    // The id comes from what is said to the agent further down. The first request is answered with
    // a tool call that renames that task, and the request that brings the result of the tool gets
    // plain words, which ends the turn.
    const id = /tsk_\w+/.exec(JSON.stringify(request.body.messages))?.[0];
    const input = { task_id: id, title: 'Water it twice a day' };
    return answersToolCall(request)
      ? 'It is clearer now.'
      : [{ type: 'tool', name: 'mcp__halvoran__halvoran_update_task', input }];
  });
  const { keyboard } = page;
  await keyboard.press('Control+l');
  await page.getByText('No ideas yet').waitFor();
  // Nothing is clicked first: the entry field of an empty backlog has the focus by itself.
  await keyboard.type('Grow tea');
  await keyboard.press('Enter');
  const panel = page.getByRole('article', { name: 'Grow tea' });
  await panel.getByRole('button', { name: '+ An epic' }).click();
  await keyboard.type('Keep it alive');
  await keyboard.press('Enter');
  await panel.getByText('Keep it alive').waitFor();
  // Closes the entry for epics, which stays open after Enter to take another.
  await keyboard.press('Escape');
  await panel.getByRole('button', { name: '+ A task' }).click();
  for (const title of ['Water it', 'Weed it']) {
    await keyboard.type(title);
    await keyboard.press('Enter');
    await panel.getByText(title).waitFor();
  }
  await keyboard.press('Escape');

  const ready = page.getByRole('region', { name: 'Ready for development' });
  const cards = (column = ready) => column.locator('.card b').allInnerTexts();
  await eventually(cards).toEqual(['Water it', 'Weed it']);
  expect(await axeFaults(page)).toEqual([]);

  // The agent and the person change the same title.
  await ready.getByText('Water it').click();
  // Opens the title for editing. What is filled in next stays unsaved while the agent renames the
  // same task.
  await keyboard.press('Enter');
  await page.getByRole('textbox', { name: 'Title' }).fill('Water it well');
  const [epic] = (await rpc.tasks.list.query({ projectId })).filter(({ type }) => type === 'epic');
  await say(`Say more clearly what ${epic?.children?.[0]?.id} means`);
  // The card shows the title of the agent, since that one is stored. The person's own reaches it
  // only after “Keep mine” and the saving that follows.
  await eventually(cards).toEqual(['Water it twice a day', 'Weed it']);
  await page.getByRole('button', { name: 'Keep mine' }).click();
  await keyboard.press('Control+s');
  await eventually(cards).toEqual(['Water it well', 'Weed it']);

  // Dragged to a column that is folded up, and back by "Undo".
  await ready.getByText('Weed it').dragTo(page.getByRole('button', { name: 'Done 0' }));
  await eventually(cards).toEqual(['Water it well']);
  await page.getByRole('button', { name: 'Undo' }).click();
  await eventually(cards).toEqual(['Water it well', 'Weed it']);
});

test('the tasks of an idea are written one after the other, and come under one epic', async () => {
  const { page, rpc, projectId } = await agentAtWork(() => 'Yes.');
  const { keyboard } = page;
  await keyboard.press('Control+l');
  await page.getByText('No ideas yet').waitFor();
  await keyboard.type('A pond');
  await keyboard.press('Enter');
  const panel = page.getByRole('article', { name: 'A pond' });
  await panel.getByRole('button', { name: '+ A task' }).click();
  for (const title of ['Dig a hole', 'Fill it', 'Find a frog']) {
    await keyboard.type(title);
    await keyboard.press('Enter');
    // The first Enter has emptied the field. Had the second one added anything, the list of
    // exactly three children below would not match.
    await keyboard.press('Enter'); // adds nothing twice
    await panel.getByText(title).waitFor();
  }
  const list = await rpc.tasks.list.query({ projectId });
  const epic = list.find(({ type }) => type === 'epic');
  expect(epic).toMatchObject({ title: 'A pond' });
  // Sorted, because this is about which tasks came under the epic and not about their order. All
  // three under the epic named after the idea shows that the later ones joined the epic of the
  // first.
  expect(epic?.children?.map(({ title }) => title).sort()).toEqual(['Dig a hole', 'Fill it', 'Find a frog']);

  await keyboard.press('Escape');
  await keyboard.press('f');
  await keyboard.type('lake');
  await page.getByText('Nothing is called “lake”').waitFor();
  // Empties the filter, which would otherwise go on hiding the cards.
  await keyboard.press('Escape');

  await panel.getByRole('button', { name: 'More' }).click();
  await page.getByRole('menuitem', { name: 'Leave it to its epics' }).click();
  await panel.getByRole('button', { name: 'Take it off' }).click();
  await page.locator('.card b', { hasText: 'A pond' }).waitFor({ state: 'detached' });
  // `count` does not wait, so this is asked only after the card has gone. By then the question has
  // to be gone as well.
  expect(await panel.getByText('Take “A pond” off the board?').count()).toBe(0);

  // The accessible name ends in the key of the action, with or without a space before it.
  const more = page.getByRole('button', { name: /^Idea ?I$/ });
  await more.click();
  await more.click(); // the field that is open already takes what is typed, too
  await keyboard.type('A bench');
  await keyboard.press('Enter');
  await page.locator('.card b', { hasText: 'A bench' }).waitFor();
});
