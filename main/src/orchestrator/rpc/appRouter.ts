import { router } from './procedures';
import { configRouter } from './routers/config';
import { eventsRouter } from './routers/events';
import { healthRouter } from './routers/health';
import { mcpsRouter } from './routers/mcps';
import { substratesRouter } from './routers/substrates';
import { systemRouter } from './routers/system';

/** Everything the page can call beyond the named request channels: `halvoran.<router>.<procedure>`. */
export const appRouter = router({
  halvoran: router({
    config: configRouter,
    events: eventsRouter,
    health: healthRouter,
    mcps: mcpsRouter,
    substrates: substratesRouter,
    system: systemRouter,
  }),
});

export type AppRouter = typeof appRouter;
