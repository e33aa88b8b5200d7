import { router } from './procedures';

/** Everything the page can call beyond the named request channels: `halvoran.<router>.<procedure>`. */
export const appRouter = router({
  halvoran: router({}),
});

export type AppRouter = typeof appRouter;
