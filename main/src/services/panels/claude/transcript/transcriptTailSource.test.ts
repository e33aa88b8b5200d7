/*
 * Runs TranscriptTailSource on real files and real timers, with the test in the part of the agent
 * that writes them. What the callbacks report goes into one list, told, so that its order is
 * checked too. New conversations are written after begin, because files that lie there at the
 * start count as known.
 */
import { appendFileSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { eventually, recordingLogger, temporaryFolder } from '../../../../../../test/builders';
import { conversationFolderOf } from '../../../../utils/conversationFolder';
import { type TranscriptTailOptions, TranscriptTailSource } from './transcriptTailSource';

/**
 * The content is an array holding a bare string, which mapUser passes on untouched; a plain string
 * would arrive wrapped in a tool_result block.
 */
const says = (text: string, more = {}) =>
  `${JSON.stringify({ type: 'user', message: { content: [text] }, ...more })}\n`;

/** An agent at work in a folder, whose conversations the test writes. */
async function follow(given: Partial<TranscriptTailOptions> = {}) {
  const worktreePath = temporaryFolder();
  // Belongs to the temporary folder even when given names another worktreePath, so write does not
  // follow such an override.
  const folder = conversationFolderOf(worktreePath);
  mkdirSync(folder, { recursive: true });
  const logger = recordingLogger();
  const told: unknown[] = [];
  const source = new TranscriptTailSource({
    worktreePath,
    discoveryTimeoutMs: 10_000,
    logger,
    onLateBind: (id) => told.push(`late ${id}`),
    onGiveUp: () => told.push('gave up'),
    ...given,
  });
  // Ends timers and watcher even when an assertion fails.
  onTestFinished(() => source.stop());
  const begin = () =>
    source.start(
      ({ message }) => told.push(...message.content),
      (marker) => told.push(marker),
    );
  const write = (id: string, text: string | Buffer) => appendFileSync(join(folder, `${id}.jsonl`), text);
  // Bait: it is there before the start, so a search that took any file would tell 'long ago'.
  write('older', says('long ago'));
  return { source, begin, write, told, logger, worktreePath };
}

test('each line is told once and whole, until the source is stopped', async () => {
  const { source, begin, write, told, logger } = await follow();
  await begin();
  write('own', '');
  await source.waitForFirstLine(0);
  expect(source.getSessionUuid()).toBe('own');
  const tea = Buffer.from(says('茶'));
  // The sign takes three bytes in UTF-8, and this cuts after the first. Decoding each part by
  // itself would garble it.
  const middle = tea.indexOf('茶') + 1;
  write('own', tea.subarray(0, middle));
  await wait(80);
  write('own', tea.subarray(middle));
  write('own', `{ no JSON\n${says('and coffee')}{"type":"system","subtype":"turn_duration"}\n`);
  await eventually(() => told).toEqual(['茶', 'and coffee', 'turn_duration']);
  expect(logger.lines.filter((line) => line.startsWith('warn: '))).toHaveLength(1);
  // No timer can run between this write and stop, so the line has to stay untold.
  write('own', says('too late'));
  source.stop();
  await wait(120);
  expect(told).toHaveLength(3);
});

test('an agent that was told its id is never taken for another', async () => {
  const { source, begin, write, told } = await follow({
    expectedSessionUuid: 'own',
    deferDeadlineUntilArmed: true,
  });
  await begin();
  source.armDiscoveryDeadline();
  write('stranger', says('not mine'));
  // Longer than two polls of 50 ms, so the stranger has been seen and passed over.
  await wait(120);
  write('own', says('mine'));
  await eventually(() => told).toEqual(['late own', 'mine']);
  expect(source.getSessionUuid()).toBe('own');
});

test('without an id only what appears during a turn can be the own conversation', async () => {
  const { source, begin, write, told } = await follow({ deferDeadlineUntilArmed: true });
  await begin();
  write('stranger', says('while I was idle'));
  await wait(50);
  // Arming lists the folder anew, which makes the stranger a known file.
  source.armDiscoveryDeadline();
  write('own', says('mine'));
  await eventually(() => told).toEqual(['late own', 'mine']);
  expect(source.getSessionUuid()).toBe('own');
});

test('of several new conversations the one in the own folder counts, whatever link leads there', async () => {
  const link = join(temporaryFolder(), 'link');
  const { worktreePath } = await follow();
  symlinkSync(worktreePath, link);
  // Only the link differs here; the conversations go to the folder of the first worktreePath, so
  // write is of no use.
  const { source, begin, told } = await follow({ worktreePath: link });
  const folder = conversationFolderOf(link);
  await begin();
  const snapshot = '{"type":"file-history-snapshot"}\n';
  // A lone new file would be taken unread. Both are written before a poll can run, so the cwd
  // decides, and it stands only in the second line.
  writeFileSync(join(folder, 'a.jsonl'), snapshot + says('not mine', { cwd: '/elsewhere' }));
  writeFileSync(join(folder, 'b.jsonl'), snapshot + says('mine', { cwd: worktreePath }));
  await source.waitForFirstLine(0);
  expect(source.getSessionUuid()).toBe('b');
  await eventually(() => told).toEqual(['mine']);
});

test('a conversation that comes late is still found, and one that never comes is given up', async () => {
  const slow = await follow({ discoveryTimeoutMs: 20 });
  const never = await follow({ discoveryTimeoutMs: 20, lateDiscoveryWindowMs: 20 });
  const idle = await follow({
    discoveryTimeoutMs: 200,
    lateDiscoveryWindowMs: 20,
    deferDeadlineUntilArmed: true,
  });
  for (const { begin } of [slow, never, idle]) await begin();
  // The reason names the 20 ms of the options, not the 0 passed here.
  await expect(slow.source.waitForFirstLine(0)).rejects.toThrow('discovery timeout after 20ms');
  slow.write('own', says('mine'));
  await eventually(() => slow.told).toEqual(['late own', 'mine']);
  // The late search polls every 500 ms, so by now the 20 + 20 ms of this one are long over.
  expect(never.told).toEqual(['gave up']);

  // A command of the terminal itself began no turn, so the next line may.
  idle.source.armDiscoveryDeadline();
  // Arming counts only in the waiting phase, so a second call before this message would be
  // ignored.
  await eventually(() => idle.logger.lines.join()).toContain('returning to unarmed');
  idle.source.armDiscoveryDeadline();
  idle.write('own', says('mine'));
  await eventually(() => idle.told).toEqual(['late own', 'mine']);
  expect(idle.logger.lines.join()).not.toContain('error: ');
});

test('a conversation that is taken up again is told from there on', async () => {
  const { source, begin, write, told } = await follow({ deferDeadlineUntilArmed: true });
  await begin();
  expect(source.bindKnownFileFromEnd('unknown')).toBe(false);
  // Binding from the end skips 'long ago', which the file already holds.
  expect(source.bindKnownFileFromEnd('older')).toBe(true);
  write('older', says('today'));
  await eventually(() => told).toEqual(['today']);
});
