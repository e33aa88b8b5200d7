/*
 * Feeds ReplKeyboard terminal output by hand and collects what it writes. Typing is asynchronous,
 * so expected keys are polled for, while their absence is checked after a real wait.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { eventually } from '../../../../../test/builders';
import { ReplKeyboard, SUBMIT_DELAY_MS } from './replKeyboard';

test('what a message quotes presses no keys', async () => {
  const typed: string[] = [];
  const keyboard = new ReplKeyboard({
    write: (keys) => typed.push(keys),
    isLive: () => true,
    onFailure: () => {},
  });
  // The window title releases the message; the paste sequence alone would not, as no latestMs is
  // given.
  keyboard.noticeOutput('\u001b[?2004h\u001b]0;Claude Code\u0007');
  // Carriage returns become line feeds and the tab four spaces. Ctrl-U and Escape vanish, which
  // leaves "[Z" as plain text.
  keyboard.submit('Why this?\r\n\tone\r!rm -r .\u0015!rm -r .\u001b[Z');
  await eventually(() => typed).toEqual(['Why this?\n    one\n!rm -r .!rm -r .[Z', '\r']);
});

test('a message waits for an agent that asks something, also between its text and Enter', async () => {
  const typed: string[] = [];
  const keyboard = new ReplKeyboard({
    write: (keys) => typed.push(keys),
    isQuestion: (title) => title.startsWith('!'),
    isLive: () => true,
    onFailure: () => {},
  });
  keyboard.submit('first');
  keyboard.submit('second');
  await wait(2 * SUBMIT_DELAY_MS);
  expect(typed).toEqual([]); // whom it trusts, it asks before it names its window
  for (const piece of ['\u001b[1m\u001b]', '0;te', 'a\u0007']) keyboard.noticeOutput(piece);
  await eventually(() => typed).toEqual(['first']);
  // This has to arrive within the 150 ms between text and Enter.
  keyboard.noticeOutput('\u001b]0;! tea\u001b\\');
  await wait(3 * SUBMIT_DELAY_MS);
  expect(typed).toEqual(['first']);
  keyboard.noticeOutput('\u001b]0;tea\u0007');
  await eventually(() => typed).toEqual(['first', '\r', 'second', '\r']);
});
