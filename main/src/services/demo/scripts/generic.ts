/*
 * Plays a short greeting, one file search and a pointer to the two scripted flows, and changes
 * nothing in the worktree or the backlog.
 */
import type { DemoScriptContext } from '../scriptContext';
import { FORMATTER_FILE, REQUEST_HANDLER_FILE, STORE_FILE } from '../seedFiles';

/** For every workflow without a script of its own. */
export async function playGenericScript(context: DemoScriptContext): Promise<void> {
  context.say('Starting this workflow in demo mode.');
  await context.sleep(1200);
  // The result is put together from known paths, without a look at the worktree.
  const modules = [REQUEST_HANDLER_FILE, STORE_FILE, FORMATTER_FILE].join('\n');
  context.tool('Glob', { pattern: 'src/**/*.ts' }, modules);
  await context.sleep(1200);
  context.say(
    'Demo mode ships scripted runs for the built-in **Planner** and **Sprint** flows — launch one of those to see step progress, human approvals, and code changes end-to-end.',
  );
}
