/*
 * Exercises the tailer and the record reader against real files in a temporary folder, with no
 * mocks of the file system. A shared helper builds the folder, hands out tailers that note what
 * their callbacks receive, and appends to the files as a running workflow would. Tests either
 * drain by hand, which makes each read deterministic, or start polling and wait for the outcome.
 */
import { appendFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { DynamicWorkflowAgentState } from '../../../../shared/types/dynamicWorkflows';
import { eventually, recordingLogger, temporaryFolder } from '../../../../test/builders';
import { type DynamicWorkflowCompletion, JournalTailer, readCompletionRecord } from './journalTailer';

/**
 * The tailer comes back unstarted, so a test that only drains has no timer running beside it. The
 * long idle timeout keeps a stall from ending a polled workflow first.
 */
function workflowFiles() {
  const folder = temporaryFolder();
  const logger = recordingLogger();
  const snapshots: DynamicWorkflowAgentState[][] = [];
  const ends: DynamicWorkflowCompletion[] = [];
  const follow = () => {
    const tailer = new JournalTailer({
      journalPath: join(folder, 'journal.jsonl'),
      recordPath: join(folder, 'record.json'),
      pollMs: 5,
      idleTimeoutMs: 60_000,
      onAgents: (agents) => snapshots.push(agents),
      onComplete: (completion) => ends.push(completion),
      onStalled: () => {},
      logger,
    });
    onTestFinished(() => tailer.stop());
    return tailer;
  };
  // Strings are written as they stand, without a newline, so that a test can leave a line or a
  // record half written.
  const append = (file: string, ...entries: unknown[]) => {
    const lines = entries.map((entry) => (typeof entry === 'string' ? entry : `${JSON.stringify(entry)}\n`));
    appendFileSync(join(folder, file), lines.join(''));
  };
  return { folder, logger, snapshots, ends, follow, append };
}

const answer = (id: string, input_tokens: number, output_tokens: number) => ({
  type: 'assistant',
  timestamp: `at ${id}`,
  message: { id, model: 'opus', usage: { input_tokens, output_tokens } },
});

test('each agent is known by what the journal and its own transcript say, read once', async () => {
  const { logger, snapshots, follow, append } = workflowFiles();
  const tailer = follow();
  await tailer.drainToEof(); // before there is any file
  append(
    'journal.jsonl',
    { type: 'started', agentId: 'a1' },
    { type: 'started', agentId: 'a2' },
    { type: 'odd' },
  );
  await tailer.drainToEof();
  expect(snapshots).toEqual([['a1', 'a2'].map((agentId) => ({ agentId, status: 'running' }))]);

  const task = { type: 'user', message: { content: [{ type: 'text', text: 'é'.repeat(700) }] } };
  const toolResult = { type: 'user', message: { content: 'a tool result' } };
  const [torn, rest] = [
    JSON.stringify(answer('m2', 3, 4)).slice(0, 40),
    JSON.stringify(answer('m2', 3, 4)).slice(40),
  ];
  // Both answers carry the id m1, so the later usage replaces the earlier: output is 20, not 27.
  // The torn line has no newline yet and must stay uncounted, without a warning.
  append('agent-a1.jsonl', 'not JSON\n', task, answer('m1', 10, 7), answer('m1', 10, 20), toolResult, torn);
  append('journal.jsonl', { type: 'result', agentId: 'a1' }, { type: 'started', agentId: 'a1' });
  // The queue runs the two drains one after the other. The second finds nothing new and reports
  // nothing, hence just one more snapshot.
  await Promise.all([tailer.drainToEof(), tailer.drainToEof()]);
  const read = {
    agentId: 'a1',
    status: 'done',
    model: 'opus',
    promptExcerpt: 'é'.repeat(600),
    startedAt: 'at m1',
  };
  expect(snapshots).toHaveLength(2);
  expect(snapshots[1]?.[0]).toEqual({ ...read, lastActivityAt: 'at m1', inputTokens: 10, outputTokens: 20 });
  expect(logger.lines).toEqual([expect.stringContaining('unparseable transcript line skipped')]);

  append('agent-a1.jsonl', `${rest}\n`);
  // Stopping ends the polls but not the draining: the completed m2 still adds up to 10 + 3 = 13
  // and 20 + 4 = 24.
  tailer.stop();
  await tailer.drainToEof();
  expect(snapshots[2]?.[0]).toEqual({ ...read, lastActivityAt: 'at m2', inputTokens: 13, outputTokens: 24 });
});

test('a workflow ends with its record, which may still be being written', async () => {
  const { ends, follow, append } = workflowFiles();
  follow().start();
  append('record.json', '{"status":"completed","summary":"All done",');
  append('journal.jsonl', { type: 'started', agentId: 'a1' });
  // Long enough for several polls at 5 ms, each of which may meet the unfinished JSON and must
  // take it as no record yet.
  await new Promise((resolve) => setTimeout(resolve, 30));
  expect(ends).toEqual([]);
  // A total that is not a number is dropped, while the rest of the record still counts.
  append('record.json', '"agentCount":3,"totalTokens":"many"}');
  await eventually(() => ends).toEqual([
    { status: 'completed', summary: 'All done', totals: { agentCount: 3 } },
  ]);
});

test.each([
  ['{"status":"failed"}', { status: 'failed', totals: {} }],
  ['{"status":"killed","taskId":"now"}', { status: 'failed', totals: {} }],
  ['{"status":"done"}', { status: 'completed', totals: {} }],
  ['{"status":"completed","taskId":"before"}', null], // left from before the workflow was resumed
  ['null', null],
  ['not JSON', null],
])('the record %s', async (text, completion) => {
  const path = join(temporaryFolder(), 'record.json');
  const logger = recordingLogger();
  expect(await readCompletionRecord(path, logger)).toBeNull();
  writeFileSync(path, text);
  expect(await readCompletionRecord(path, logger, 'now')).toEqual(completion);
  // Neither a missing file nor a record of another task is worth a warning; only text that cannot
  // be parsed is.
  expect(logger.lines).toHaveLength(text === 'not JSON' ? 1 : 0);
});
