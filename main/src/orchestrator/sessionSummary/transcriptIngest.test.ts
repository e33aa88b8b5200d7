/*
 * Runs the transcript reader on real files in temporary folders and on a migrated database. The
 * first test mixes two entries worth keeping with many that must be dropped, ingests the same file
 * repeatedly and compares the messages stored after each pass. The second leaves the database out
 * and checks where a file above the byte limit is cut.
 */
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { migratedDatabase, projectWithSession, temporaryFolder } from '../../../../test/builders';
import { getConversationMessages } from '../../database/repositories/conversationMessages';
import { conversationFolderOf } from '../../utils/conversationFolder';
import { ingestTranscript, MAX_TOTAL_BYTES, readTranscriptTail } from './transcriptIngest';

const timestamp = '2026-07-16T09:00:00.000Z';
/**
 * `more` is spread last and beside `type`, not inside `message`, because the schema looks for
 * `isMeta` and `isSidechain` at the top level.
 */
const entry = (uuid: string, type: string, content: unknown, more = {}) =>
  `${JSON.stringify({ type, uuid, timestamp, message: { content }, ...more })}\n`;
const text = (words: string) => ({ type: 'text', text: words });

/** A session whose agent lives in a terminal, and its transcript. */
function terminalSession() {
  const db = migratedDatabase();
  const { session } = projectWithSession(db, { path: temporaryFolder() });
  const root = temporaryFolder();
  const folder = conversationFolderOf(session.worktree_path, root);
  mkdirSync(folder, { recursive: true });
  // The id has to match the file name `talk.jsonl`, since the path is built from it.
  const terminal = { ...session, substrate: 'interactive', claude_session_id: 'talk' } as const;
  return {
    file: join(folder, 'talk.jsonl'),
    async ingested(given: Partial<typeof session> = {}) {
      await ingestTranscript(db, { session: { ...terminal, ...given }, projectsRoot: root });
      return getConversationMessages(db, session.id).map(({ message_type, content }) => [
        message_type,
        content,
      ]);
    },
  };
}

test('each turn of a terminal is stored once, and nothing but what was said', async () => {
  const { file, ingested } = terminalSession();
  expect(await ingested()).toEqual([]); // no transcript yet
  const toolCall = { type: 'tool_use', name: 'Bash', input: {} };
  // The texts of a1 are joined by a line break and then trimmed, while the plain string of u1
  // keeps its spaces. The last line breaks off in the middle of its JSON and must not stop the
  // others from being stored.
  writeFileSync(
    file,
    [
      entry('u1', 'user', '  Fix the login '),
      entry('a1', 'assistant', [text(' I look.'), toolCall, text('Found it. ')]),
      entry('a2', 'assistant', [toolCall]),
      entry('u2', 'user', [{ type: 'tool_result', content: 'ok' }]),
      entry('u3', 'user', '   '),
      entry('u4', 'user', '<command-name>/clear</command-name>'),
      entry('u5', 'user', '<bash-stdout>hi</bash-stdout><bash-stderr></bash-stderr>'),
      entry('u6', 'user', [text('[Request interrupted by user for tool use]')]),
      entry('u7', 'user', 'Context: 4%', { isMeta: true }),
      entry('u8', 'user', 'Count the files', { isSidechain: true }),
      entry('', 'user', 'Who am I?'),
      entry('s1', 'system', 'Compacted'),
      '{"type":"user","uu\n',
    ].join(''),
  );
  const said = [
    ['user', '  Fix the login '],
    ['assistant', 'I look.\nFound it.'],
  ];
  // Both refusals come before the first real pass: once messages were stored, an empty answer
  // could no longer show that nothing was written.
  expect(await ingested({ substrate: 'sdk' })).toEqual([]);
  expect(await ingested({ claude_session_id: null })).toEqual([]);
  expect(await ingested()).toEqual(said);
  // The next pass reads the whole file again, so u1 and a1 are handed in a second time under the
  // same ids.
  appendFileSync(file, entry('u9', 'user', 'Thanks'));
  expect(await ingested()).toEqual([...said, ['user', 'Thanks']]);
});

test('of a long transcript only the end is read, from its first whole line on', async () => {
  const file = join(temporaryFolder(), 'long.jsonl');
  // An "ü" takes two bytes in UTF-8, so half as many of them fill the limit of 4,194,304 bytes
  // exactly.
  const filler = 'ü'.repeat(MAX_TOTAL_BYTES / 2);
  writeFileSync(file, `${filler}\nlast\n`);
  expect(await readTranscriptTail(file)).toBe('last\n');
  // One byte too many: the tail starts inside the first "ü" and holds no line break, so no whole
  // line is left.
  writeFileSync(file, `${filler}x`);
  expect(await readTranscriptTail(file)).toBe('');
  // Exactly at the limit nothing is cut off, and the text comes back whole even without a line
  // break.
  writeFileSync(file, filler);
  expect(await readTranscriptTail(file)).toBe(filler);
});
