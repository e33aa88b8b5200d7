/*
 * Passes commands for web tabs, and answers to consent requests, to the two services in the
 * context. Tab calls fetch theirs through tabsOf, consent calls through consentOf. The two
 * subscriptions turn emitter events into async iterables that end with the signal of the request:
 * onTabEvent listens on a channel per session, while onConsent listens on one channel for all
 * sessions and filters.
 */
import { z } from 'zod';
import type { WebConsentEvent, WebTabEvent } from '../../../../../shared/types/webViewer';
import { type RpcContext, requireField } from '../context';
import type { WebViewerConsentOps, WebViewerOps } from '../contracts/webViewer';
import { webConsentEvents, webTabEvents } from '../events';
import { protectedProcedure, router } from '../procedures';
import { eventToAsyncIterable, NEVER_ABORTED } from '../streams';

const tab = z.strictObject({ tabId: z.string().min(1) });
/**
 * Must not be empty, since onTabEvent also uses the id as the name of its channel.
 */
const session = z.strictObject({ sessionId: z.string().min(1) });
/** Without one, those of all sessions. */
const anySession = z.strictObject({ sessionId: z.string().min(1).optional() });
/**
 * Not a number and infinity are refused. Negative values and fractions pass, for width and height
 * as well as for x and y.
 */
const length = z.number().finite();
const bounds = z.strictObject({ x: length, y: length, width: length, height: length });

const tabsOf = (context: RpcContext): WebViewerOps => requireField(context, 'webViewer');

/**
 * Consent is available only where the viewer is too, so both fields are demanded.
 */
function consentOf(context: RpcContext): WebViewerConsentOps {
  // Called for its error alone. If both fields are missing, the caller hears about the viewer
  // first.
  requireField(context, 'webViewer');
  return requireField(context, 'webViewerConsent');
}

export const webViewerRouter = router({
  open: protectedProcedure
    .input(session.extend({ tabId: z.string().min(1), url: z.string() }))
    .mutation(({ ctx, input }) => tabsOf(ctx).open(input)),
  restore: protectedProcedure
    .input(session)
    .mutation(({ ctx, input }) => tabsOf(ctx).restore(input.sessionId)),
  list: protectedProcedure.input(session).query(({ ctx, input }) => tabsOf(ctx).list(input.sessionId)),
  navigate: protectedProcedure
    .input(tab.extend({ url: z.string() }))
    .mutation(({ ctx, input }) => tabsOf(ctx).navigate(input.tabId, input.url)),
  back: protectedProcedure.input(tab).mutation(({ ctx, input }) => tabsOf(ctx).back(input.tabId)),
  forward: protectedProcedure.input(tab).mutation(({ ctx, input }) => tabsOf(ctx).forward(input.tabId)),
  reload: protectedProcedure.input(tab).mutation(({ ctx, input }) => tabsOf(ctx).reload(input.tabId)),
  close: protectedProcedure.input(tab).mutation(({ ctx, input }) => tabsOf(ctx).close(input.tabId)),
  setVisible: protectedProcedure
    .input(tab.extend({ visible: z.boolean() }))
    .mutation(({ ctx, input }) => tabsOf(ctx).setVisible(input.tabId, input.visible)),
  setBounds: protectedProcedure
    .input(tab.extend({ bounds }))
    .mutation(({ ctx, input }) => tabsOf(ctx).setBounds(input.tabId, input.bounds)),
  onTabEvent: protectedProcedure.input(session).subscription(({ ctx, input, signal = NEVER_ABORTED }) => {
    // The result is not needed. Without this check a program with no viewer would accept the
    // subscription instead of refusing it.
    tabsOf(ctx);
    // Events of other sessions go out under other names and never reach this iterable, so no
    // filter is needed.
    return eventToAsyncIterable<WebTabEvent>(webTabEvents, input.sessionId, signal);
  }),
  readLog: protectedProcedure
    .input(tab.extend({ kind: z.enum(['console', 'network']), since: z.int().min(0).optional() }))
    .query(({ ctx, input }) => tabsOf(ctx).readLog(input.tabId, input.kind, input.since ?? 0)),

  listConsent: protectedProcedure
    .input(anySession)
    .query(({ ctx, input }) => consentOf(ctx).list(input.sessionId)),
  respondConsent: protectedProcedure
    .input(z.strictObject({ requestId: z.string().min(1), decision: z.enum(['allow', 'deny']) }))
    .mutation(({ ctx, input }) => ({ answered: consentOf(ctx).respond(input.requestId, input.decision) })),
  revokeConsent: protectedProcedure
    .input(tab)
    .mutation(({ ctx, input }) => consentOf(ctx).revoke(input.tabId)),
  onConsent: protectedProcedure.input(anySession).subscription(async function* ({
    ctx,
    input: { sessionId },
    signal = NEVER_ABORTED,
  }) {
    // The body of an async generator starts with the first read, so a missing service shows up
    // then and not when the generator is created.
    consentOf(ctx);
    for await (const event of eventToAsyncIterable<WebConsentEvent>(webConsentEvents, 'changed', signal)) {
      // Without a sessionId every event passes. With 'a', an event of session 'b' is dropped and
      // the loop waits for the next one.
      if (!sessionId || event.sessionId === sessionId) yield event;
    }
  }),
});
