import { router } from './procedures';
import { eventsRouter } from './routers/events';
import { healthRouter } from './routers/health';

/** Everything the page can call beyond the named request channels: `halvoran.<router>.<procedure>`. */
export const appRouter = router({
  halvoran: router({
    events: eventsRouter,
    health: healthRouter,
  }),
});

export type AppRouter = typeof appRouter;
