/** A process that runs tools for the main one; see utils/runElsewhere.ts. It ends when that does. */
import { captureRun } from './utils/captureRun';
import type { RunAnswer, RunRequest } from './utils/runElsewhere';

const running = new Map<number, AbortController>();

process.on('message', async (request: RunRequest) => {
  const { id } = request;
  if (!request.run) return running.get(id)?.abort();
  const ending = new AbortController();
  running.set(id, ending);
  // Nobody waits for an aborted one.
  const end = await captureRun(request.run, ending.signal).catch(() => undefined);
  running.delete(id);
  if (end) process.send?.({ id, end } satisfies RunAnswer);
});

process.on('disconnect', () => process.exit());
// They reach the whole terminal, and the main process may need git until it has quit.
for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => {});
