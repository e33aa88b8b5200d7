/*
 * Hands callers the plugin entries that `readPluginEntries` finds, unchanged.
 */
import { readPluginEntries } from '../../integrations/claudePlugins';
import { protectedProcedure, router } from '../procedures';

export const pluginsRouter = router({
  list: protectedProcedure.query(() => readPluginEntries()),
});
