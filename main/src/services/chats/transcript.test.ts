/*
 * Checks reading a stored chat back in pages, the plan that comes with a page, and the search for
 * words in it. `chat` builds a real database and session and gives each test short ways to store a
 * prompt, an answer or a tool call. Prompts are stored as conversation messages and the rest as
 * output pieces, so the tests also show that both are merged in the right order.
 */
import { expect, test } from 'vitest';
import type { TranscriptEntry } from '../../../../shared/types/conversation';
import { projectWithSession } from '../../../../test/builders';
import { panelRegistry } from '../../../../test/builders/panelRegistry';
import { SessionManager } from '../sessionManager';
import { findInTranscript, findLatestMention, readTranscript } from './transcript';

async function chat() {
  const { db: service, panelManager, logger } = panelRegistry();
  const sessions = new SessionManager(service, { panelManager, logger });
  const { session } = projectWithSession(service.getDb());
  const { id } = await panelManager.createPanel({ sessionId: session.id, type: 'claude' });
  const put = (data: unknown) => sessions.addPanelOutput(id, { type: 'json', data, timestamp: new Date() });
  let calls = 0;
  return {
    db: service.getDb(),
    id,
    ask: (text: string) => sessions.addPanelConversationMessage(id, 'user', text),
    say: (text: string) =>
      put({ type: 'assistant', message: { role: 'assistant', content: [{ type: 'text', text }] } }),
    // Stores two pieces, the call and its result, tied by an id that the counter keeps unique.
    // Positions in the tests below depend on this: a call moves them on by two, an answer by one
    // and a prompt by none.
    call: (content: string, name = 'Read', input: object = { file_path: 'a.ts' }) => {
      const tool = `call-${++calls}`;
      const use = { type: 'tool_use', id: tool, name, input };
      put({ type: 'assistant', message: { role: 'assistant', content: [use] } });
      const is_error = content.startsWith('<tool_use_error>');
      const answer = { type: 'tool_result', tool_use_id: tool, content, is_error };
      put({ type: 'user', message: { role: 'user', content: [answer] } });
    },
  };
}

const textOf = ({ segments: [segment] }: TranscriptEntry) =>
  segment?.type === 'tool_call' ? segment.tool.status : segment?.content;

test('a long chat is read from its end, turn by turn, without a gap', async () => {
  const { db, id, ask, say, call } = await chat();
  const whole: string[] = [];
  for (let turn = 0; turn < 12; turn++) {
    ask(`prompt ${turn}`);
    for (let step = 0; step < 30; step++) call('x');
    say(`answer ${turn}`);
    whole.push(`prompt ${turn}`, ...Array.from({ length: 30 }, () => 'success'), `answer ${turn}`);
  }
  ask('waiting');

  const pages: TranscriptEntry[][] = [];
  let before: number | null = null;
  do {
    // The first round passes no position and gets the newest page; each `before` then leads to the
    // page ahead of it, until null says that the beginning is reached.
    const page = readTranscript(db, id, before ?? undefined);
    pages.unshift(page.entries);
    before = page.before;
  } while (before !== null);
  // Every page starts at a prompt, never inside a turn. Read from the end they hold turn 11 with
  // the waiting prompt, then turn 10, then 8 to 9, 4 to 7 and 0 to 3.
  expect(pages.map(([first]) => first && textOf(first))).toEqual(
    [0, 4, 8, 10, 11].map((turn) => `prompt ${turn}`),
  );
  expect(pages.flat().map(textOf)).toEqual([...whole, 'waiting']);
  // 12 turns of 32 entries and the last prompt make 385 different ids, so no entry comes twice
  // where pages meet.
  expect(new Set(pages.flat().map((entry) => entry.id)).size).toBe(whole.length + 1);
});

test('how the plan stood before a page comes with it, however long ago it was made', async () => {
  const { db, id, ask, call } = await chat();
  ask('Go');
  call('<tool_use_error>Error: No such tool available: TodoWrite.</tool_use_error>', 'TodoWrite', {
    todos: [],
  });
  call('Task #4 created successfully: Sow', 'TaskCreate', { subject: 'Sow' });
  call('Task #5 created successfully: Water', 'TaskCreate', { subject: 'Water' });
  call('Updated task #4 status', 'TaskUpdate', { taskId: '4', status: 'completed' });
  ask('Go on');
  // These results begin like those of the task tools but belong to `Read` calls, and the plan must
  // not change by them.
  for (let step = 0; step < 40; step++) call('Task #');
  call('Updated task #5 status', 'TaskUpdate', { taskId: '5', status: 'in_progress' });
  ask('And on');
  for (let step = 0; step < 40; step++) call('x');

  const planBefore = (before?: number) =>
    readTranscript(db, id, before).earlierPlan?.map(({ text, state }) => `${text}: ${state}`);
  // The first four calls fill pieces 1 to 8, the 40 reads and the update 9 to 90. The newest page
  // starts after 90 and knows Water as current; the one before 90 starts after 8, when Water was
  // still open; the one before 8 has nothing ahead of it.
  expect(planBefore()).toEqual(['Sow: done', 'Water: current']);
  expect(planBefore(90)).toEqual(['Sow: done', 'Water: open']);
  expect(planBefore(8)).toEqual([]);
});

test('words are found where somebody said them', async () => {
  const { db, id, ask, say, call } = await chat();
  ask('Why does "100% cotton" shrink?');
  call('cotton');
  say('It is the heat.\nCotton\tlikes it cool.');
  ask('And wool?');
  expect(findInTranscript(db, id, 'cotton')).toEqual([0, 2]);
  expect(findInTranscript(db, id, '"100% c')).toEqual([0]);
  expect(findInTranscript(db, id, 'heat.\nc')).toEqual([2]);
  // The word is in the type and role of the stored answer, but nobody said it.
  expect(findInTranscript(db, id, 'assistant')).toEqual([]);
  // The excerpt turns line breaks and tabs into spaces and marks its cut beginning with an
  // ellipsis.
  expect(findLatestMention(db, id, 'LIKES')).toBe('…is the heat. Cotton likes it cool.');
  expect(findLatestMention(db, id, 'wool')).toBe('And wool?');
  expect(findLatestMention(db, id, 'assistant')).toBeUndefined();
  const { entries } = readTranscript(db, id);
  // The prompt and the call share 0, as no piece came before either; the answer follows two pieces
  // and the last prompt three.
  expect(entries.map(({ position }) => position)).toEqual([0, 0, 2, 3]);
});
