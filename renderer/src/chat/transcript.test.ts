/*
 * Drives a `Transcript` through a source made by hand, so that each test decides when a page
 * arrives and what is heard before, during and after. `followed` opens the transcript, which asks
 * for the newest page at once; `answer` then settles the waiting reads in order, while `hear` and
 * `ask` play the live side. The tests look at the rows, the text being written, the retry and the
 * plan.
 */
import { expect, test } from 'vitest';
import type { TranscriptEntry, TranscriptPage } from '../../../shared/types/conversation';
import type { ChatItem } from './foldTurn';
import { Transcript, type TranscriptSource } from './transcript';

type Handlers = Parameters<TranscriptSource['follow']>[0];

/**
 * The id comes from the position, so two entries at one position share it, as in the first test.
 */
const entry = (position: number, role: 'user' | 'assistant', ...segments: TranscriptEntry['segments']) => ({
  id: `output-${position}`,
  role,
  timestamp: '2027-01-01T00:00:00Z',
  segments,
  position,
});
const text = (content: string) => ({ type: 'text', content }) as const;
const call = () =>
  ({
    type: 'tool_call',
    tool: { id: 'make', name: 'Bash', input: { command: 'make' }, status: 'pending' },
  }) as const;

/** A chat whose pages are answered when the test says so. */
function followed() {
  // Reads that wait for their page, oldest first.
  const answers: ((page: TranscriptPage) => void)[] = [];
  const asked: (number | undefined)[] = [];
  // Does nothing until `follow` hands over the transcript's own handlers.
  let heard: Handlers = { onOutput: () => {}, onPrompt: () => {} };
  const transcript = new Transcript(
    {
      read: (before, onArrival) => {
        asked.push(before);
        return new Promise((resolve) => {
          // Arrival is told before the promise resolves, which leaves a moment in which the page
          // is there but not yet taken in.
          answers.push((page) => {
            onArrival?.();
            resolve(page);
          });
        });
      },
      find: async () => [],
      follow: (handlers) => {
        heard = handlers;
        return () => {};
      },
    },
    () => {},
  );
  transcript.open();
  return {
    transcript,
    asked,
    answer: async (before: number | null, ...entries: TranscriptEntry[]) => {
      // One past the last entry's position, or 1 for a page without entries.
      const end = (entries.at(-1)?.position ?? 0) + 1;
      // Names the page it came with, so that a test can tell whose plan is in use.
      const earlierPlan = [{ id: '1', text: `as of ${before}`, state: 'open' as const }];
      answers.shift()?.({
        entries,
        unfinished: { openTasks: [], strayCalls: [], strayResults: [] },
        earlierPlan,
        before,
        end,
      });
      // Lets the transcript's continuations run before the test looks at it.
      await Promise.resolve();
      await Promise.resolve();
    },
    hear: (data: unknown) =>
      heard.onOutput({ sessionId: 's', panelId: 'p', type: 'json', data, timestamp: '2027-01-01T00:00:09Z' }),
    ask: (prompt: string) => heard.onPrompt(prompt),
    rows: () => transcript.view().items.map(inShort),
  };
}

const inShort = (item: ChatItem) =>
  item.kind === 'work' ? item.calls.map(({ name, status }) => `${name} ${status}`).join(', ') : item.text;

const said = (words: string) => ({
  type: 'assistant',
  message: { id: 'm', content: [{ type: 'text', text: words }] },
});
const writes = (event: object) => ({ type: 'stream_event', event });
const delta = (words: string) => writes({ type: 'content_block_delta', delta: { text: words } });

test('a chat is taken over where it was read, without a gap and without saying anything twice', async () => {
  const { answer, hear, ask, rows, transcript } = followed();
  hear(said('First.')); // the page that is on its way holds it
  hear(writes({ type: 'content_block_start' }));
  hear(delta('Sec')); // but not this
  // Not awaited yet: `answer` runs up to its first `await`, so the page has arrived, and the
  // prompt on the next line is heard before it is taken in.
  const answered = answer(null, entry(0, 'user', text('Go')), entry(0, 'assistant', text('First.'), call()));
  ask('And then?'); // which travels with the page
  await answered;
  expect(rows()).toEqual(['Go', 'First.', 'Bash pending', 'And then?']);
  // Carries the id of the call from the page, so the result must settle that row where it stands
  // and add none.
  hear({
    type: 'user',
    message: { content: [{ type: 'tool_result', tool_use_id: 'make', content: 'ok' }] },
  });
  expect(rows()).toEqual(['Go', 'First.', 'Bash success', 'And then?']);

  // Completes the "Sec" heard before the page came, which shows that unfinished text outlives the
  // takeover.
  hear(delta('ond.'));
  expect(transcript.writing).toBe('Second.');
  hear(said('Second.'));
  expect([rows().at(-1), transcript.writing]).toEqual(['Second.', '']);
});

test('why a model refuses is told until something comes, and takes no place in the chat', async () => {
  const { answer, hear, rows, transcript } = followed();
  await answer(null, entry(0, 'user', text('Go')));
  // Nine seconds is under the minute from which a refusal counts as a used limit, hence `tooFast`.
  hear({ type: 'system', subtype: 'api_retry', error: 'rate_limit', retry_delay_ms: 9000 });
  expect([rows(), transcript.view().retry]).toMatchObject([['Go'], { reason: 'tooFast' }]);
  hear(said('Here.'));
  expect([rows(), transcript.view().retry]).toEqual([['Go', 'Here.'], undefined]);
});

test('older pages come in front, down to the place that is looked for', async () => {
  const { answer, asked, rows, transcript } = followed();
  await answer(80, entry(80, 'user', text('newest')));
  // Awaited only further down, because it needs the next two answers. The page from 40 lacks
  // position 12, so another read must follow; the one from 10 holds it.
  const found = transcript.readDownTo(12);
  await answer(40, entry(40, 'user', text('older')));
  await answer(10, entry(10, 'user', text('oldest')), entry(12, 'assistant', text('here')));
  expect(await found).toMatchObject({ text: 'here' });
  expect(asked).toEqual([undefined, 80, 40]);
  expect(rows()).toEqual(['oldest', 'here', 'older', 'newest']);
  // The last page still names a place before it, 10 and not null.
  expect(transcript.view().hasOlder).toBe(true);
  // The loaded entries hold no calls that change a plan, so the one that came with the oldest page
  // stands.
  expect(transcript.plan()).toMatchObject([{ text: 'as of 10' }]);
});
