import { router } from './procedures';
import { configRouter } from './routers/config';
import { eventsRouter } from './routers/events';
import { gitStatusRouter } from './routers/gitStatus';
import { healthRouter } from './routers/health';
import { mcpsRouter } from './routers/mcps';
import { shellsRouter } from './routers/shells';
import { substratesRouter } from './routers/substrates';
import { systemRouter } from './routers/system';

/** Everything the page can call beyond the named request channels: `halvoran.<router>.<procedure>`. */
export const appRouter = router({
  halvoran: router({
    config: configRouter,
    events: eventsRouter,
    gitStatus: gitStatusRouter,
    health: healthRouter,
    mcps: mcpsRouter,
    shells: shellsRouter,
    substrates: substratesRouter,
    system: systemRouter,
  }),
});

export type AppRouter = typeof appRouter;
