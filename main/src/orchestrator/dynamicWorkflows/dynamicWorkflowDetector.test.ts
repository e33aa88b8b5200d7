/*
 * Checks how launches and ends of workflows are read from an agent's events. The table tries the
 * text parser alone, by taking one part at a time out of a complete answer. The last test sends
 * events through a detector whose two callbacks fill the same list, so the order of reports is
 * checked too.
 */
import { expect, test } from 'vitest';
import type { PersistedEvent } from '../../../../shared/streamParser';
import { DynamicWorkflowDetector, parseLaunchText } from './dynamicWorkflowDetector';

/**
 * The spaces and the carriage return after the folder must be trimmed away, and the full stop
 * after the run id must not become part of it.
 */
const answer = `Workflow launched in background. Task ID: wabc123
Summary: Looks around
Transcript dir: /tmp/proj/sess/subagents/workflows/wf_aa11-2b  \r
Script file: /tmp/proj/sess/workflows/scripts/foo-wf_aa11-2b.js
Run ID: wf_aa11-2b.`;
const launch = {
  taskId: 'wabc123',
  wfRunId: 'wf_aa11-2b',
  transcriptDir: '/tmp/proj/sess/subagents/workflows/wf_aa11-2b',
  scriptPath: '/tmp/proj/sess/workflows/scripts/foo-wf_aa11-2b.js',
};
const withoutId = answer.replace(/Run ID.*/, '');

// In the third case the replacement hits the folder alone. The script's name still contains the
// id, but that is no source for it.
test.each([
  ['all of it', answer, launch],
  ['no run id, which is then the name of the folder', withoutId, launch],
  ['neither', withoutId.replace('workflows/wf_aa11-2b', 'other'), null],
  ['no task', answer.replace('Task ID:', 'Task'), null],
  ['no script', answer.replace('Script file:', ''), null],
  ['an empty folder', answer.replace(/dir:.*/, 'dir:   '), null],
])('an answer with %s', (_, text, expected) => {
  expect(parseLaunchText(text)).toEqual(expected);
});

test('only the answer to a workflow’s call is a launch, but any text may tell of the end of a task', () => {
  const seen: unknown[] = [];
  const see = (what: unknown) => void seen.push(what);
  const detector = new DynamicWorkflowDetector({ onLaunch: see, onNotification: see });
  const call = (id: string, name: string) =>
    detector.handleEvent({
      type: 'assistant',
      message: { content: [{ type: 'tool_use', id, name, input: {} }] },
    });
  const result = (id: string, content: string | { type: 'text'; text: string }[]) =>
    detector.handleEvent({
      type: 'user',
      message: { content: [{ type: 'tool_result', tool_use_id: id, content }] },
    });
  // The same text as a real launch, but from another tool: the call was never noted, so its result
  // starts nothing.
  call('c1', 'Bash');
  result('c1', answer);
  expect(seen).toEqual([]);
  // Both calls answer with the same task id, so the second one must not be reported again.
  for (const id of ['c2', 'c3']) {
    call(id, 'Workflow');
    result(id, [{ type: 'text', text: answer }]);
  }
  // Splice also empties the list, which leaves the last expectation with the notifications alone.
  expect(seen.splice(0)).toEqual([launch]);
  // No call with this id was ever seen; an end is read from the text of any result.
  result(
    'c4',
    '<task-notification>\n<task-id>wabc123</task-id>\n<status>killed</status>\n</task-notification>',
  );
  detector.handleEvent({
    type: 'system',
    subtype: 'task_notification',
    task_id: 't',
    status: 'completed',
  } as PersistedEvent);
  detector.handleEvent({ kind: '__unknown__', raw: null });
  expect(seen).toEqual([
    { taskId: 'wabc123', status: 'killed' },
    { taskId: 't', status: 'completed' },
  ]);
});
