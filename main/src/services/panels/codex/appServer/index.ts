/**
 * Speaks with `codex app-server`, the interface of Codex for programs.
 *
 * Start with client.ts, which owns one process, and turnSession.ts, which holds one conversation with it.
 *   frames.ts          the lines on the wire
 *   protocol.ts        what Codex says of threads, turns and items, parsed once
 *   serverRequests.ts  what it asks, and what it hears when nobody decides
 *   eventProjector.ts  a turn as everybody reads it who knows no Codex
 *     toolCalls.ts       its commands, patches and tools under the names that the transcript knows
 *     commandInside.ts   a command without the shell around it
 *   approvalBridge.ts  brings before a person what Codex wants leave for
 *   questionBridge.ts  and what it asks
 *   isolationPolicy.ts answers for an agent behind which nobody stands who could be asked
 *   account.ts         whether somebody is signed in
 *   foreignServers.ts  keeps the user's own tools away from an agent
 *   rateLimits.ts      how much of the subscription is used
 *   usageNotifications.ts
 *                      who uses tokens, and who is at work
 *   usageLedger.ts, usageAccumulator.ts
 *                      adds them up, though Codex tells of each request twice
 *   rawNotificationSink.ts, eventRows.ts
 *                      what is kept
 *   secretAnswers.ts   what must not be kept
 *
 * Imported by whoever runs turns with Codex.
 */
export { requireCodexChatGptAccount } from './account';
export { type AppServerExit, CodexAppServerClient, type CodexAppServerClientOptions } from './client';
export {
  AppServerExitedError,
  AppServerProtocolError,
  AppServerRpcError,
  AppServerTransportError,
} from './errors';
export {
  formatTurnError,
  projectLiveText,
  projectTurnSessionEvent,
} from './eventProjector';
export type { ServerNotification } from './frames';
export type { ServerRequest, ServerRequestOf } from './serverRequests';
export { CodexAppServerTurnSession, type TurnSessionEvent } from './turnSession';
