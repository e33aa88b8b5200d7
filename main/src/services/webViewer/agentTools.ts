/** Offers the browser tabs of a session to the agents that work in it. */
import { z } from 'zod';
import type { RunCaller } from '../../orchestrator/mcpServer/agentCaller';
import { pageOf, sliceOf } from '../../orchestrator/mcpServer/answerPages';
import { registerAgentTool, ToolRefusal } from '../../orchestrator/mcpServer/toolRegistry';
import {
  type AgentLogSlice,
  type AgentOfSession,
  CONTENT_KINDS,
  DRIVE_ACTIONS,
  type TabRead,
  type WebViewerAgentOps,
} from './webViewerAgentOps';

/**
 * Read and drive both take it. An empty string is refused here, before ops is asked.
 */
const tabId = z.string().min(1).describe('From halvoran_web_tabs or halvoran_web_open.');
/**
 * Serves both logs, whose cursors are passed back separately. Zero is a valid cursor, a negative
 * or broken number is not.
 */
const since = z.int().min(0).optional().describe('The "cursor" of your last reading: only what came later.');
const reason = z
  .string()
  .optional()
  .describe('One sentence for the user, who may have to allow it: what you want to find out or do.');

/**
 * Each handler follows the same path: agentOf names the session, ops does the work, and open hands
 * on a good answer or throws a ToolRefusal. The snake_case names that agents see are turned into
 * the names of ops within the handler.
 */
export function registerWebTools(ops: WebViewerAgentOps): void {
  const callers = ['flow', 'chat'] as const;

  registerAgentTool({
    name: 'halvoran_web_tabs',
    callers,
    access: 'read',
    description:
      'List the browser tabs of this session. With access "consent_required" the user is asked before you can read one.',
    input: z.object({}),
    handler: (_args, caller) => open(ops.listTabs(agentOf(caller))),
  });

  registerAgentTool({
    name: 'halvoran_web_open',
    callers,
    access: 'write',
    description:
      'Open a web page in a browser tab of your own, beside the chat. Use it to look at what you build as it runs.',
    input: z.object({
      url: z.string().describe('With http or https.'),
      wait_for_load: z.boolean().optional(),
    }),
    handler: async ({ url, wait_for_load: waitForLoad }, caller) =>
      open(await ops.openTab(agentOf(caller), { url, waitForLoad })),
  });

  registerAgentTool({
    name: 'halvoran_web_read',
    callers,
    access: 'read',
    description:
      'Read a browser tab: its text or its DOM, what it has logged and which requests it made. The call waits while ' +
      'the user is asked.',
    input: z.object({
      tab_id: tabId,
      include: z.array(z.enum(CONTENT_KINDS)).optional().describe('Without it, only the logs are read.'),
      console_since: since,
      network_since: since,
      reason,
    }),
    // After the renamed fields are taken out, args holds the reason alone, which goes on under its
    // own name.
    handler: async ({ tab_id, include, console_since, network_since, ...args }, caller) => {
      const answer = await ops.readTab(agentOf(caller), {
        ...args,
        tabId: tab_id,
        include,
        consoleSince: console_since,
        networkSince: network_since,
      });
      // open comes first, since a failed answer has no logs or frames that fit could shorten.
      return fit(open(answer), caller.maxAnswer);
    },
  });

  registerAgentTool({
    name: 'halvoran_web_drive',
    callers,
    access: 'write',
    description:
      'Use a browser tab: go to an address, back or forward, reload, click an element, fill a field, or evaluate a ' +
      'JavaScript expression. The call waits while the user is asked.',
    input: z.object({
      tab_id: tabId,
      action: z.enum(DRIVE_ACTIONS),
      url: z.string().optional().describe('For "navigate".'),
      selector: z.string().optional().describe('A CSS selector, for "click" and "type".'),
      text: z.string().optional().describe('For "type": replaces what the field holds.'),
      expression: z.string().optional().describe('For "eval". A promise is waited for.'),
      reason,
    }),
    handler: async ({ tab_id, ...args }, caller) => {
      const answer = open(await ops.driveTab(agentOf(caller), { ...args, tabId: tab_id }));
      // JSON.stringify gives undefined, not a string, when the answer has no value, as after
      // "navigate". sliceOf needs a string.
      const value = JSON.stringify(answer.value) ?? '';
      const { slice, next } = sliceOf(value, 0, caller.maxAnswer);
      // A value that was cut goes out as the beginning of its JSON text, which can no longer be
      // parsed. One that fits goes out as it is, with whatever else the answer holds.
      return next ? { ok: true, value: slice, truncated: true } : answer;
    },
  });
}

/** Whose tabs they are follows from who calls, never from what the call says. */
function agentOf({ sessionId, runId }: RunCaller): AgentOfSession {
  // An empty sessionId is refused like a missing one, so ops is not asked for tabs without an
  // owner.
  if (sessionId) return { sessionKey: sessionId, runId };
  throw new ToolRefusal('not_available', 'You work in no session, so there are no browser tabs for you.');
}

/**
 * Keyed by the error codes of ops. A hint is used when the error brings no text of its own, and a
 * code without an entry here gets the general sentence in open.
 */
const HINTS: Record<string, string> = {
  agent_access_disabled: 'The user has not switched this on for agents. Go on without it.',
  consent_denied: 'The user does not want that. Go on without it, or ask them in the chat.',
  consent_required: 'The user has begun to use the page meanwhile. Call again, and they are asked.',
  consent_timeout: 'The user has not answered. Go on without it, or ask them in the chat.',
  origin_changed: 'The page changed while the user was asked. Call again if you still need it.',
  tab_not_found: 'This session has no such tab. halvoran_web_tabs lists them.',
  tab_closed: 'The tab was closed at once.',
  tab_limit_reached: 'The session has too many tabs. Use one of yours with halvoran_web_drive.',
  rate_limited: 'You have opened several tabs within a minute. Use one of them with halvoran_web_drive.',
  viewer_disabled: 'The user has switched browser tabs off. Go on without them.',
  tab_crashed: 'The page has crashed. The action "reload" of halvoran_web_drive starts it again.',
  auth_required: 'The server wants a name and a password that the tab cannot give.',
  certificate_error: 'The certificate of the site is not valid, so it was not loaded.',
  navigation_failed: 'The page was not loaded. halvoran_web_read lists why under "failures".',
  element_not_found: 'Nothing in the page matches the selector. Read its DOM first.',
};

/**
 * Passes a good answer through with its own type and throws for a failed one, so the handlers need
 * no branch for failures.
 */
function open<Answer extends { ok: true }>(answer: Answer | { ok: false; error: string }): Answer {
  if (answer.ok) return answer;
  // Splits at the first ": " alone, and the s flag lets the rest span several lines.
  // "navigation_failed: a: b" gives the code "navigation_failed" and the text "a: b", while a bare
  // "tab_closed" leaves more undefined, so the hint is used.
  const [code = '', more] = answer.error.split(/: (.*)/s);
  throw new ToolRefusal(code, more ?? HINTS[code] ?? 'That was not possible.');
}

/** Agents would get a longer answer without its middle. The logs take up to half of it, the frames what is left. */
function fit(answer: TabRead, maxAnswer: number): TabRead {
  // With a maxAnswer of 20000 each log gets room for 5000, so a noisy console cannot crowd out the
  // requests.
  const console = firstOf(answer.console, maxAnswer / 4);
  const network = firstOf(answer.network, maxAnswer / 4);
  // Keeps the last five of the list. Failures carry no cursor here, so earlier ones do not come
  // with a later reading.
  const failures = answer.failures.slice(-5);
  // Measured as JSON, because quotes and escapes count in the answer too. If the logs take 6000 of
  // 20000, the frames share 14000.
  let room = maxAnswer - JSON.stringify([console, network, failures]).length;
  const frames = answer.frames?.map((frame) => {
    // The copy keeps the frames that ops returned unchanged while their contents are shortened.
    const cut = { ...frame };
    for (const kind of CONTENT_KINDS) {
      const content = frame[kind];
      if (content === undefined) continue;
      // The room is shared in order, so earlier frames and kinds are served first. At 1000
      // characters or fewer a content is dropped whole; the 0 in next is not undefined, so the
      // frame is still marked as truncated.
      const { slice, next } = room > 1000 ? sliceOf(content, 0, room) : { slice: '', next: 0 };
      cut[kind] = slice;
      cut.truncated ||= next !== undefined;
      // Counts the escaped length: three characters such as "a" with its quotes take seven.
      room -= JSON.stringify(slice).length;
    }
    return cut;
  });
  // The key frames is added only if the answer had frames, so a reading of logs alone does not
  // gain an empty one.
  return { ...answer, console, network, failures, ...(frames && { frames }) };
}

/** What does not fit comes with the next reading. */
function firstOf<Slice extends AgentLogSlice<'console' | 'network'>>(slice: Slice, room: number): Slice {
  // If entries are left over, the cursor goes back to the seq of the last one handed out. Of the
  // entries 5 to 9 with room for two, the agent gets 5 and 6 and the cursor 6, and so asks for 7
  // next.
  const { page, next } = pageOf<Slice['entries'][number]>(slice.entries, 0, room);
  return next === undefined ? slice : { ...slice, entries: page, cursor: page.at(-1)?.seq ?? slice.cursor };
}
