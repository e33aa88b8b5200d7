/*
 * Feeds frames to MessageProjection and compares the chat that comes out, mostly as one short line
 * per segment. Recorded turns pass through TypedEventNarrowing first, while hand-made frames go
 * straight in. A message is returned once and then changed in place, so the tests keep the
 * returned objects and read them after the last frame. The later tests hand state from one
 * projection to another through resume and unfinished, as happens when a chat is opened in the
 * middle of its work or its history is read backwards.
 */
import { describe, expect, test } from 'vitest';
import { recordedTurn } from '../../test/turns';
import type { ToolCall, UnifiedMessage } from '../types/unifiedMessage';
import type { ClaudeStreamEvent } from './claudeStreamEvent';
import { MessageProjection } from './messageProjection';
import { TypedEventNarrowing } from './typedEventNarrowing';

/**
 * Taken from the signature of project, so hand-made frames stop compiling when the projection
 * accepts something else.
 */
type Frame = Parameters<MessageProjection['project']>[0];

/**
 * The result holds the projection's own message objects. A frame that only changes an earlier
 * message returns null and is filtered out, yet its effect shows in the object already collected.
 */
function chatOf(...events: Frame[]): UnifiedMessage[] {
  const projection = new MessageProjection('run-1');
  return events.map((event) => projection.project(event)).filter((message) => message !== null);
}

/** The chat in one line per segment, as a person would read it. */
function read(messages: UnifiedMessage[]): string[] {
  // Calls itself for the calls of a sub-agent, so an Agent call with one finished Bash call below
  // it reads "Agent success (Bash success)".
  const readCall = ({ name, status, childToolCalls }: ToolCall): string =>
    `${name} ${status}${childToolCalls ? ` (${childToolCalls.map(readCall).join(', ')})` : ''}`;
  return messages.flatMap(({ role, segments }) =>
    segments.map((segment) =>
      segment.type === 'tool_call' ? `${role}: ${readCall(segment.tool)}` : `${role}: ${segment.content}`,
    ),
  );
}

/**
 * Each frame gets a new TypedEventNarrowing, so no frame can depend on one narrowed before it.
 */
const narrowed = (frames: unknown[]) => frames.map((frame) => new TypedEventNarrowing().narrow(frame));

/**
 * Frames with the same id belong to one message. `satisfies` checks the frame but keeps its
 * narrower type, so a test can spread it and add parent_tool_use_id.
 */
const said = (
  id: string,
  ...content: Extract<ClaudeStreamEvent, { type: 'assistant' }>['message']['content']
) => ({ type: 'assistant', message: { id, content } }) satisfies Frame;
const call = (id: string, name = 'Bash') => ({ type: 'tool_use', id, name, input: {} }) as const;
const text = (words: string) => ({ type: 'text', text: words }) as const;
/**
 * Answers travel in a user frame and find their call by tool_use_id alone. Without the third
 * argument is_error stays undefined.
 */
const answer = (id: string, content: string, is_error?: boolean): Frame => ({
  type: 'user',
  message: { content: [{ type: 'tool_result', tool_use_id: id, content, is_error }] },
});

describe('a recorded turn', () => {
  test('with a sub-agent, a failing tool and a failing background command', () => {
    expect(read(chatOf(...narrowed(recordedTurn('claude'))))).toEqual([
      'assistant: A helper counts the files.',
      'assistant: Agent success (Bash success)',
      'system: Two files.',
      'assistant: Read error',
      'assistant: Bash success',
      'assistant: There are two files. The build still runs.',
      'system: Background command "Build" failed with exit code 3',
      'assistant: The build has failed.',
    ]);
  });

  test('reads the same when it is taken over in the middle', () => {
    const events = narrowed(recordedTurn('claude'));
    const whole = read(chatOf(...events));
    // Both ends count: at cut 0 nothing has been taken over, and at events.length nothing is left
    // to project.
    for (let cut = 0; cut <= events.length; cut++) {
      // The clone cuts the tie to the first projection's objects, so the second has to find the
      // open calls in the messages that resume gives it.
      const begun = structuredClone(chatOf(...events.slice(0, cut)));
      const projection = new MessageProjection('run-1');
      projection.resume(begun);
      const rest = events.slice(cut).flatMap((event) => projection.project(event) ?? []);
      // `begun` is read only after the rest was projected, because late answers settle calls
      // inside those older messages. Lines alone are compared, not ids or metadata.
      expect(read([...begun, ...rest])).toEqual(whole);
    }
  });

  test('that somebody stopped says so once', () => {
    // The marker is added behind a recording of a stopped turn, and the two together may give no
    // more than one "Interrupted" line.
    const marker: Frame = { type: 'system', subtype: 'assistant_interrupted' };
    expect(read(chatOf(...narrowed(recordedTurn('claudeStopped')), marker))).toEqual([
      'assistant: Working.',
      'assistant: Bash error',
      'system: Interrupted',
    ]);
  });

  test('that failed without an answer says why', () => {
    const [line] = chatOf(...narrowed(recordedTurn('claudeOutOfTurns'))).slice(-1);
    expect(line).toMatchObject({
      id: 'error_msg_1',
      role: 'system',
      segments: [{ type: 'text', content: 'Error: Reached maximum number of turns (2)' }],
      metadata: { systemSubtype: 'error', duration: expect.any(Number), cost: expect.any(Number) },
    });
  });
});

test('the frames of one message make one message, whose calls settle in place', () => {
  const projection = new MessageProjection('run-1');
  const message = projection.project(said('m1', { type: 'thinking', thinking: 'Hm.' }));
  // Null means that no new message began: the text went into `message`, which the first frame
  // returned and which is compared as a whole at the end.
  expect(projection.project(said('m1', text('I look.')))).toBeNull();
  expect(projection.project(said('m1', call('t1'), call('t2')))).toBeNull();
  expect(projection.project(answer('t1', 'README.md', false))).toBeNull();
  // t1 has its answer and is a success, while t2 was never answered and has to stay pending
  // without a result.
  expect(message).toEqual({
    id: 'm1',
    role: 'assistant',
    timestamp: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/),
    segments: [
      { type: 'thinking', content: 'Hm.' },
      { type: 'text', content: 'I look.' },
      {
        type: 'tool_call',
        tool: {
          id: 't1',
          name: 'Bash',
          input: {},
          status: 'success',
          result: { content: 'README.md', isError: false },
        },
      },
      { type: 'tool_call', tool: { id: 't2', name: 'Bash', input: {}, status: 'pending' } },
    ],
  });
});

test.each<[string, Frame[], string[]]>([
  [
    'a result that came before its call',
    [answer('t1', 'no', true), said('m1', call('t1'))],
    ['assistant: Bash error'],
  ],
  [
    'what a person wrote',
    [{ type: 'user', message: { content: [text('Fix the login')] } }],
    ['user: Fix the login'],
  ],
  [
    'nothing that the tool wrote in the name of the person',
    [{ type: 'user', message: { content: [text('You are a skill.')] }, isSynthetic: true }],
    [],
  ],
  [
    'turns that the system adds, one by one',
    [
      { type: 'assistant', message: { content: [text('⚠ Handed over.')] } },
      { type: 'assistant', message: { content: [text('Ready.')] } },
    ],
    ['assistant: ⚠ Handed over.', 'assistant: Ready.'],
  ],
  ['nothing for a frame nobody knows', [{ kind: '__unknown__', raw: { type: 'assistant' } }], []],
  [
    'an error as text',
    [{ type: 'result', subtype: 'success', is_error: true, duration_ms: 1, num_turns: 1, result: 'boom' }],
    ['system: Error: boom'],
  ],
  [
    'why a turn has failed, and not its last words',
    [
      {
        ...{ type: 'result', subtype: 'success', is_error: true, duration_ms: 1, num_turns: 1 },
        ...{ result: 'All done.', errors: ['Nobody could check Bash.'] },
      },
    ],
    ['system: Error: Nobody could check Bash.'],
  ],
  [
    'nothing for an error without words',
    [{ type: 'result', subtype: 'error_during_execution', is_error: true, duration_ms: 1, num_turns: 1 }],
    [],
  ],
])('the chat shows %s', (_, events, lines) => {
  // The comparison is exact, so an empty list demands silence. In the error rows is_error decides
  // and not the subtype: "success" with is_error true and the result "boom" gives "system: Error:
  // boom". Where `errors` is filled, it wins over `result`.
  expect(read(chatOf(...events))).toEqual(lines);
});

describe('a background task', () => {
  // All three helpers use task id "a", so their frames concern one task. The fields come last and
  // can add a kind or replace a default.
  const started = (fields: object = {}): Frame => ({
    type: 'system',
    subtype: 'task_started',
    task_id: 'a',
    description: 'Build',
    ...fields,
  });
  // An update carries its status inside `patch`, a notification at the top level; the projection
  // has to understand both.
  const updated = (status: string): Frame => ({
    type: 'system',
    subtype: 'task_updated',
    task_id: 'a',
    patch: { status },
  });
  const notified = (status: string, summary?: string): Frame => ({
    type: 'system',
    subtype: 'task_notification',
    task_id: 'a',
    status,
    summary,
  });

  // An end can be reported twice, by an update and by a notification. In "ends in one line" the
  // failed update is followed by a notification with "Exit 3", and that summary must be the only
  // line. A new start under the same id opens the task again, so "One" and "Two" both show.
  test.each<[string, Frame[], string[]]>([
    ['is quiet while it lives', [started(), updated('running'), updated('paused')], []],
    [
      'tells its summary',
      [started(), updated('completed'), notified('completed', 'Built.')],
      ['system: Built.'],
    ],
    ['is quiet when it went well without one', [started(), notified('completed')], []],
    ['never fails quietly', [started(), updated('killed')], ['system: Task killed. Build']],
    ['fails with words nobody knows', [updated('evaporated')], ['system: Task evaporated.']],
    ['ends in one line', [started(), updated('failed'), notified('failed', 'Exit 3')], ['system: Exit 3']],
    [
      'can start again',
      [notified('completed', 'One'), started(), notified('completed', 'Two')],
      ['system: One', 'system: Two'],
    ],
  ])('%s', (_, events, lines) => {
    expect(read(chatOf(...events))).toEqual(lines);
  });

  test.each([
    [{ task_type: 'local_bash' }, 'command'],
    [{ task_type: 'in_process_teammate' }, 'agent'],
    [{ subagent_type: 'reviewer' }, 'agent'],
    [{}, undefined],
  ])('that started as %j is of the kind %s', (fields, taskKind) => {
    const [line] = chatOf(started(fields), notified('completed', 'Done.'));
    expect(line).toMatchObject({ id: 'task_notification_msg_1', role: 'system' });
    // toEqual treats an undefined property like a missing one, so the row without any type passes
    // whether or not taskKind is set. The spread adds subagentType just for the row that has a
    // subagent_type.
    expect(line?.metadata).toEqual({
      systemSubtype: 'task_complete',
      taskId: 'a',
      taskStatus: 'completed',
      taskDescription: 'Build',
      taskKind,
      ...('subagent_type' in fields && { subagentType: 'reviewer' }),
    });
  });
});

test('a task that goes on when its chat is opened is described at its end', () => {
  const stored = new MessageProjection('run-1');
  const start = { type: 'system', subtype: 'task_started', task_id: 'a', task_type: 'local_bash' } as const;
  stored.project({ ...start, tool_use_id: 't', description: 'Build' });
  const live = new MessageProjection('run-1');
  // The end frame below names only the task id. Its kind and description can come from nowhere but
  // the unfinished state handed over here.
  live.resume([], stored.unfinished());
  const end = { type: 'system', subtype: 'task_notification', task_id: 'a' } as const;
  const line = live.project({ ...end, status: 'completed', summary: 'Built.' });
  expect(line?.metadata).toMatchObject({ taskKind: 'command', taskDescription: 'Build' });
});

// History is read from the newest part back, so calls of a sub-agent can turn up before the Agent
// call they belong to. Until then project returns null for them and unfinished carries them on.
test('all that a background agent did stands below its call, however late that is read', () => {
  const does = (id: string) => ({ ...said(id, call(id, id)), parent_tool_use_id: 'agent' });
  const newest = new MessageProjection('run-1');
  const end = [does('Second'), answer('Second', 'ok', false)].map((event) => newest.project(event));
  expect(end).toEqual([null, null]);

  const live = new MessageProjection('run-1');
  live.resume([], structuredClone(newest.unfinished()));
  live.project(does('Third'));
  const before = chatOf(said('m', call('agent', 'Agent')), does('First'));
  // The older part brings the Agent call with First below it. Resuming with it must hang Second,
  // from the handed-over state, and Third, which arrived live, under that call; Fourth then finds
  // its parent directly. The order is that of the work, not of the reading.
  live.resume(before);
  live.project(does('Fourth'));
  expect(read(before)).toEqual([
    'assistant: Agent pending (First pending, Second success, Third pending, Fourth pending)',
  ]);
});

// The same hand-over for a lone answer: it waits in the unfinished state until the older part
// brings the call, which resume then settles from pending to success.
test('a call has its answer also when that is read before the call', () => {
  const newest = new MessageProjection('run-1');
  newest.project(answer('make', 'ok', false));
  const live = new MessageProjection('run-1');
  live.resume([], structuredClone(newest.unfinished()));
  const before = chatOf(said('m', call('make')));
  live.resume(before);
  expect(read(before)).toEqual(['assistant: Bash success']);
});

test('a frame that breaks the projection costs one warning and nothing else', () => {
  const warnings: string[] = [];
  const projection = new MessageProjection('run-1', { warn: (message) => warnings.push(message) });
  // A message without content does not fit the type, hence the cast. The error must stay inside
  // project, which returns null and warns once, and the next frame has to be projected as usual.
  expect(projection.project({ type: 'assistant', message: {} } as never)).toBeNull();
  expect(warnings).toEqual([
    expect.stringMatching(/^\[MessageProjection\] runId=run-1 unexpected error projecting event: /),
  ]);
  expect(projection.project(said('m1', text('Still here.')))).not.toBeNull();
});
