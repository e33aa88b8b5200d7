import { router } from './procedures';
import { agentsRouter } from './routers/agents';
import { agentThreadRouter } from './routers/agentThread';
import { configRouter } from './routers/config';
import { eventsRouter } from './routers/events';
import { gitStatusRouter } from './routers/gitStatus';
import { healthRouter } from './routers/health';
import { mcpsRouter } from './routers/mcps';
import { pluginsRouter } from './routers/plugins';
import { shellsRouter } from './routers/shells';
import { substratesRouter } from './routers/substrates';
import { systemRouter } from './routers/system';
import { tasksRouter } from './routers/tasks';

/** Everything the page can call beyond the named request channels: `halvoran.<router>.<procedure>`. */
export const appRouter = router({
  halvoran: router({
    agents: agentsRouter,
    agentThread: agentThreadRouter,
    config: configRouter,
    events: eventsRouter,
    gitStatus: gitStatusRouter,
    health: healthRouter,
    mcps: mcpsRouter,
    plugins: pluginsRouter,
    shells: shellsRouter,
    substrates: substratesRouter,
    system: systemRouter,
    tasks: tasksRouter,
  }),
});

export type AppRouter = typeof appRouter;
