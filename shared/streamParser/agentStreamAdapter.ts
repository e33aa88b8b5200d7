/**
 * Translates between the provider-neutral events and Claude's frames. What a source does not say stays
 * unsaid: a tool result without `is_error` is not one that went well.
 */
import type { AgentRuntime } from '../agents/runtimes';
import { withoutAbsent } from '../utils/withoutAbsent';
import type {
  AgentAssistantBlock,
  AgentMessageEvent,
  AgentStreamEvent,
  AgentUserBlock,
} from './agentStreamEvent';
import type { ClaudeStreamEvent, ContentBlock, UnknownStreamEvent, UserBlock } from './claudeStreamEvent';

/** For readers that know Claude's frames only. The provider and the runtime have no place there. */
export function agentStreamEventToClaudeStreamEvent(
  event: AgentStreamEvent,
): ClaudeStreamEvent | UnknownStreamEvent {
  // There is no default on purpose of the types: each case returns, so under strict checks a new
  // event type without a case leaves a path without a return value.
  switch (event.type) {
    case 'agent_session_info':
      // Only `command` changes its name here; the other fields keep theirs, `permission_mode`
      // included.
      return {
        type: 'session_info',
        initial_prompt: event.initial_prompt,
        claude_command: event.command,
        worktree_path: event.worktree_path,
        model: event.model,
        permission_mode: event.permission_mode,
        timestamp: event.timestamp,
      };
    case 'agent_init':
      // The init frame spells it `permissionMode`, unlike session_info above. The version field
      // takes whatever the source's SDK reports, for example 'codex 1', so readers cannot take it
      // for a version of Claude Code.
      return withoutAbsent({
        type: 'system',
        subtype: 'init',
        session_id: event.external_session_id,
        cwd: event.cwd,
        model: event.model,
        tools: event.tools,
        mcp_servers: event.mcp_servers,
        permissionMode: event.permission_mode,
        claude_code_version: event.sdk_version,
      });
    case 'agent_message':
      return messageToClaude(event);
    case 'agent_result':
      // The figures pass through unconverted; just the type and the name of the session id differ.
      return withoutAbsent({
        type: 'result',
        subtype: event.subtype,
        is_error: event.is_error,
        duration_ms: event.duration_ms,
        num_turns: event.num_turns,
        result: event.result,
        usage: event.usage,
        context: event.context,
        total_cost_usd: event.total_cost_usd,
        session_id: event.external_session_id,
      });
    case 'agent_unknown':
      // This result has `kind` and no `type`, so a reader that switches on `type` has to check for
      // it first.
      return { kind: '__unknown__', raw: event.raw };
  }
}

/** Does not compile while an event has no translation. */
export const assertAgentAdapterParity: (event: AgentStreamEvent) => ClaudeStreamEvent | UnknownStreamEvent =
  agentStreamEventToClaudeStreamEvent;

/** Only messages exist on both sides; every other frame comes back as an event that readers skip. */
export function claudeStreamEventToAgentStreamEvent(
  event: ClaudeStreamEvent,
  _options?: { runtime?: AgentRuntime },
): AgentStreamEvent {
  // The translation is not symmetric. An agent_result that became a `result` frame does not return
  // as agent_result: it ends in the default case as agent_unknown, with the whole frame under
  // `raw`.
  switch (event.type) {
    case 'assistant':
      return withoutAbsent({
        type: 'agent_message',
        role: 'assistant',
        id: event.message.id,
        model: event.message.model,
        content: event.message.content.map(assistantBlockFromClaude),
        usage: event.message.usage,
        external_session_id: event.session_id,
      });
    case 'user':
      return withoutAbsent({
        type: 'agent_message',
        role: 'user',
        content: event.message.content.map(userBlockFromClaude),
        external_session_id: event.session_id,
      });
    default:
      return { type: 'agent_unknown', raw: event };
  }
}

function messageToClaude(event: AgentMessageEvent): ClaudeStreamEvent {
  // Without a session id this is an empty object, so spreading it below adds no `session_id` key
  // to either kind of frame.
  const session = withoutAbsent({ session_id: event.external_session_id });
  // The role decides which blocks `content` may hold, so this check also picks the matching block
  // translator.
  if (event.role === 'user') {
    return {
      type: 'user',
      message: { role: 'user', content: event.content.map(userBlockToClaude) },
      ...session,
    };
  }
  const { id, model, role } = event;
  const content = event.content.map(assistantBlockToClaude);
  // `id` and `model` sit one level down, inside `message`, so that object needs its own
  // withoutAbsent.
  return { type: 'assistant', message: withoutAbsent({ id, model, role, content }), ...session };
}

function assistantBlockToClaude(block: AgentAssistantBlock): ContentBlock {
  switch (block.type) {
    case 'text':
      return { type: 'text', text: block.text };
    case 'thinking':
      return { type: 'thinking', thinking: block.text };
    // The id is kept as it is, since a later tool result refers to its call by it: 'tool-1' stays
    // 'tool-1' on both sides.
    case 'tool_call':
      return { type: 'tool_use', id: block.id, name: block.name, input: block.input };
  }
}

/**
 * Mirror of assistantBlockToClaude. A new kind of block needs a case in both, or one direction no
 * longer compiles under strict checks.
 */
function assistantBlockFromClaude(block: ContentBlock): AgentAssistantBlock {
  switch (block.type) {
    case 'text':
      return { type: 'text', text: block.text };
    case 'thinking':
      return { type: 'thinking', text: block.thinking };
    case 'tool_use':
      return { type: 'tool_call', id: block.id, name: block.name, input: block.input };
  }
}

function userBlockToClaude(block: AgentUserBlock): UserBlock {
  if (block.type === 'text') return { type: 'text', text: block.text };
  // With text handled above, a tool result is what remains. Destructuring renames the id and the
  // shorthand below writes it under the new key: `tool_call_id: 't1'` leaves as `tool_use_id:
  // 't1'`. `type` can be copied because both sides call it 'tool_result'.
  const { type, tool_call_id: tool_use_id, content, is_error } = block;
  return withoutAbsent({ type, tool_use_id, content, is_error });
}

function userBlockFromClaude(block: UserBlock): AgentUserBlock {
  if (block.type === 'text') return { type: 'text', text: block.text };
  const { type, tool_use_id: tool_call_id, content, is_error } = block;
  // `is_error` is undefined when the frame lacks it, and withoutAbsent then drops the key, which
  // keeps a missing flag distinct from a stated one.
  return withoutAbsent({ type, tool_call_id, content, is_error });
}
