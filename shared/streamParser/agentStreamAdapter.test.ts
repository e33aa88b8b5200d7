/*
 * Pins the translation between neutral agent events and Claude's frames from three sides.
 * Handwritten pairs fix the field names of a frame, recorded turns show that TypedEventNarrowing
 * accepts what the adapter produces, and a user message is taken to the neutral form and back. The
 * comparisons use toStrictEqual, under which a key holding undefined differs from a missing key,
 * so a field the source left out must not turn up in the result at all.
 */
import { expect, test } from 'vitest';
import { recordedTurn } from '../../test/turns';
import {
  agentStreamEventToClaudeStreamEvent,
  claudeStreamEventToAgentStreamEvent,
} from './agentStreamAdapter';
import { type AgentStreamEvent, isAgentStreamEvent } from './agentStreamEvent';
import type { ClaudeStreamEvent } from './claudeStreamEvent';
import { TypedEventNarrowing } from './typedEventNarrowing';

/**
 * Spread into every event of the table and expected in none of the frames, so the strict
 * comparison also fails if provider or runtime leaks through.
 */
const source = { provider: 'codex', runtime: 'codex-sdk' } as const;

// Each row holds a name, the neutral event and the exact frame expected for it. Watch the renamed
// fields: `command` becomes `claude_command`, `sdk_version` becomes `claude_code_version`, and
// `permission_mode` turns into `permissionMode` in the init frame but keeps its spelling in
// session_info.
test.each<[string, AgentStreamEvent, object]>([
  [
    'the description of a turn',
    {
      ...source,
      type: 'agent_session_info',
      initial_prompt: 'ship it',
      command: 'codex-sdk-in-process',
      worktree_path: '/tmp/worktree',
      model: 'gpt-5.5',
      permission_mode: 'acceptEdits',
      timestamp: '2026-01-01T00:00:00.000Z',
    },
    {
      type: 'session_info',
      initial_prompt: 'ship it',
      claude_command: 'codex-sdk-in-process',
      worktree_path: '/tmp/worktree',
      model: 'gpt-5.5',
      permission_mode: 'acceptEdits',
      timestamp: '2026-01-01T00:00:00.000Z',
    },
  ],
  [
    'the start',
    {
      ...source,
      type: 'agent_init',
      external_session_id: 'codex-thread-1',
      cwd: '/tmp/worktree',
      model: 'gpt-5.5',
      tools: [],
      mcp_servers: [{ name: 'halvoran', status: 'connected' }],
      permission_mode: 'acceptEdits',
      sdk_version: 'codex 1',
    },
    {
      type: 'system',
      subtype: 'init',
      session_id: 'codex-thread-1',
      cwd: '/tmp/worktree',
      model: 'gpt-5.5',
      tools: [],
      mcp_servers: [{ name: 'halvoran', status: 'connected' }],
      permissionMode: 'acceptEdits',
      claude_code_version: 'codex 1',
    },
  ],
  [
    'a tool call',
    {
      ...source,
      type: 'agent_message',
      role: 'assistant',
      id: 'tool-1:call',
      model: 'gpt-5.5',
      content: [
        { type: 'tool_call', id: 'tool-1', name: 'halvoran_report_step', input: { step_id: 'execute' } },
      ],
      external_session_id: 'codex-thread-1',
    },
    {
      type: 'assistant',
      message: {
        id: 'tool-1:call',
        model: 'gpt-5.5',
        role: 'assistant',
        content: [
          { type: 'tool_use', id: 'tool-1', name: 'halvoran_report_step', input: { step_id: 'execute' } },
        ],
      },
      session_id: 'codex-thread-1',
    },
  ],
  [
    'a failed turn',
    {
      ...source,
      type: 'agent_result',
      subtype: 'error_during_execution',
      is_error: true,
      duration_ms: 5,
      num_turns: 1,
      result: 'Codex turn interrupted',
      usage: { input_tokens: 3 },
      total_cost_usd: 0.1,
      external_session_id: 'codex-thread-1',
    },
    {
      type: 'result',
      subtype: 'error_during_execution',
      is_error: true,
      duration_ms: 5,
      num_turns: 1,
      result: 'Codex turn interrupted',
      usage: { input_tokens: 3 },
      total_cost_usd: 0.1,
      session_id: 'codex-thread-1',
    },
  ],
])('readers of Claude frames understand %s', (_, event, frame) => {
  expect(agentStreamEventToClaudeStreamEvent(event)).toStrictEqual(frame);
});

test('every event of a real turn becomes a frame that narrows to itself', () => {
  // The filter leaves out recorded entries that are no neutral events, since the adapter takes
  // nothing else.
  for (const event of [...recordedTurn('codex'), ...recordedTurn('omp')].filter(isAgentStreamEvent)) {
    const frame = agentStreamEventToClaudeStreamEvent(event);
    // An unknown event already translates to an object with `kind` and `raw`. That is no frame the
    // narrowing knows, so it gets wrapped once more and the expected value nests one inside the
    // other.
    const narrowed = event.type === 'agent_unknown' ? { kind: '__unknown__', raw: frame } : frame;
    // A new narrowing for each frame keeps the events independent of one another.
    expect(new TypedEventNarrowing().narrow(frame)).toStrictEqual(narrowed);
  }
});

test('a message of Claude goes there and back; what it did not say stays unsaid', () => {
  const assistant: ClaudeStreamEvent = {
    type: 'assistant',
    message: {
      id: 'm1',
      model: 'claude-opus-5-5',
      role: 'assistant',
      content: [
        { type: 'text', text: 'hello' },
        { type: 'thinking', thinking: 'reasoning' },
      ],
      usage: { input_tokens: 8, output_tokens: 3 },
    },
    session_id: 's1',
  };
  // The thinking block changes its field from `thinking` to `text`, and `session_id` becomes
  // `external_session_id`. No provider or runtime is expected, because a Claude frame does not
  // name them.
  expect(claudeStreamEventToAgentStreamEvent(assistant)).toStrictEqual({
    type: 'agent_message',
    role: 'assistant',
    id: 'm1',
    model: 'claude-opus-5-5',
    content: [
      { type: 'text', text: 'hello' },
      { type: 'thinking', text: 'reasoning' },
    ],
    usage: { input_tokens: 8, output_tokens: 3 },
    external_session_id: 's1',
  });

  // Has neither `session_id` nor `is_error`, so both translations must leave these keys out
  // instead of setting them to undefined.
  const user: ClaudeStreamEvent = {
    type: 'user',
    message: { role: 'user', content: [{ type: 'tool_result', tool_use_id: 't1', content: 'ok' }] },
  };
  const neutral = claudeStreamEventToAgentStreamEvent(user);
  expect(neutral).toStrictEqual({
    type: 'agent_message',
    role: 'user',
    content: [{ type: 'tool_result', tool_call_id: 't1', content: 'ok' }],
  });
  // The way back restores `tool_use_id` from `tool_call_id`, with 't1' unchanged, and still adds
  // no session.
  expect(agentStreamEventToClaudeStreamEvent(neutral)).toStrictEqual(user);
});
