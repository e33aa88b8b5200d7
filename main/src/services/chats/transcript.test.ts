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
    call: (result: string) => {
      const tool = `call-${++calls}`;
      const use = { type: 'tool_use', id: tool, name: 'Read', input: { file_path: 'a.ts' } };
      put({ type: 'assistant', message: { role: 'assistant', content: [use] } });
      const answer = { type: 'tool_result', tool_use_id: tool, content: result };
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
    const page = readTranscript(db, id, before ?? undefined);
    pages.unshift(page.entries);
    before = page.before;
  } while (before !== null);
  expect(pages.map(([first]) => first && textOf(first))).toEqual(
    [0, 4, 8, 10, 11].map((turn) => `prompt ${turn}`),
  );
  expect(pages.flat().map(textOf)).toEqual([...whole, 'waiting']);
  expect(new Set(pages.flat().map((entry) => entry.id)).size).toBe(whole.length + 1);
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
  expect(findInTranscript(db, id, 'assistant')).toEqual([]);
  expect(findLatestMention(db, id, 'LIKES')).toBe('…is the heat. Cotton likes it cool.');
  expect(findLatestMention(db, id, 'wool')).toBe('And wool?');
  expect(findLatestMention(db, id, 'assistant')).toBeUndefined();
  const { entries } = readTranscript(db, id);
  expect(entries.map(({ position }) => position)).toEqual([0, 0, 2, 3]);
});
