/*
 * Serves what the page reads and changes about sessions, from lists and transcripts to names,
 * order and settings. The handlers hold no logic of their own: once the input is validated, they
 * forward it to the session operations and return the answer as it is. A base procedure takes
 * those operations out of the request's context as `ctx.sessions`, and a second one adds the
 * session id for calls that need nothing else.
 */
import { z } from 'zod';
import { requireField } from '../context';
import { protectedProcedure, router } from '../procedures';

/**
 * The git router builds on this as well. It drops unknown keys instead of refusing them, and that
 * is needed there: a procedure that chains another input schema shows this one the other's keys
 * too.
 */
export const sessionInput = z.object({ sessionId: z.string().min(1) });

/**
 * Comes before any input schema, so absent operations are reported as PRECONDITION_FAILED even
 * when the input is wrong as well.
 */
const procedure = protectedProcedure.use(({ ctx, next }) =>
  next({ ctx: { sessions: requireField(ctx, 'sessionOps') } }),
);
const ofSession = procedure.input(sessionInput);
/**
 * May be empty, and the names are not compared with any known ones at this point.
 */
const names = z.array(z.string());

/**
 * Search words and new names are trimmed before their length is tested: `" New "` arrives as
 * `"New"`, while a text of blanks becomes empty and is refused. A permission mode is checked only
 * for being a string, so its meaning is left to the operations.
 */
export const sessionsRouter = router({
  getAll: procedure.query(({ ctx }) => ctx.sessions.getAll()),
  get: ofSession.query(({ ctx, input }) => ctx.sessions.get(input)),
  getSummary: procedure
    .input(sessionInput.extend({ catchUp: z.boolean().optional() }))
    .query(({ ctx, input }) => ctx.sessions.getSummary(input)),
  listQuick: procedure
    .input(z.object({ projectId: z.int().optional() }))
    .query(({ ctx, input }) => ctx.sessions.listQuick(input)),
  getStatistics: ofSession.query(({ ctx, input }) => ctx.sessions.getStatistics(input)),
  getTokens: ofSession.query(({ ctx, input }) => ctx.sessions.getTokens(input)),
  getTranscript: procedure
    .input(z.object({ panelId: z.string(), before: z.int().min(0).optional() }))
    .query(({ ctx, input }) => ctx.sessions.getTranscript(input)),
  findInTranscript: procedure
    .input(z.object({ panelId: z.string(), words: z.string().trim().min(1) }))
    .query(({ ctx, input }) => ctx.sessions.findInTranscript(input)),
  findMentions: procedure
    .input(z.object({ words: z.string().trim().min(1) }))
    .query(({ ctx, input }) => ctx.sessions.findMentions(input)),
  getWaits: ofSession.query(({ ctx, input }) => ctx.sessions.getWaits(input)),
  getBackgroundCommands: ofSession.query(({ ctx, input }) => ctx.sessions.getBackgroundCommands(input)),
  getArchiveProgress: procedure.query(({ ctx }) => ctx.sessions.getArchiveProgress()),
  markViewed: ofSession.mutation(({ ctx, input }) => ctx.sessions.markViewed(input)),
  dismissAsk: ofSession.mutation(({ ctx, input }) => ctx.sessions.dismissAsk(input)),
  rename: procedure
    .input(sessionInput.extend({ newName: z.string().trim().min(1) }))
    .mutation(({ ctx, input }) => ctx.sessions.rename(input)),
  toggleFavorite: ofSession.mutation(({ ctx, input }) => ctx.sessions.toggleFavorite(input)),
  updateAgentPermissionMode: procedure
    .input(sessionInput.extend({ mode: z.string() }))
    .mutation(({ ctx, input }) => ctx.sessions.updateAgentPermissionMode(input)),
  updateSessionMcps: procedure
    .input(sessionInput.extend({ disabledMcpServers: names }))
    .mutation(({ ctx, input }) => ctx.sessions.updateSessionMcps(input)),
  updateSessionPlugins: procedure
    .input(sessionInput.extend({ enabledPlugins: names }))
    .mutation(({ ctx, input }) => ctx.sessions.updateSessionPlugins(input)),
  reorder: procedure
    .input(z.object({ sessionOrders: z.array(z.object({ id: z.string(), displayOrder: z.int() })) }))
    .mutation(({ ctx, input }) => ctx.sessions.reorder(input)),
});
