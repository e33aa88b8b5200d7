/** A process that runs tools for the main one; see utils/runElsewhere.ts. It ends when that does. */
import { captureRun, type RunEnd } from './utils/captureRun';
import { collectAtRest } from './utils/collectAtRest';
import type { RunAnswer, RunRequest } from './utils/runElsewhere';

const running = new Map<number, AbortController>();

process.on('message', async ({ id, run }: RunRequest) => {
  if (!run) return running.get(id)?.abort();
  const ending = new AbortController();
  running.set(id, ending);
  const end = await captureRun(run, ending.signal).catch(couldNotRun);
  running.delete(id);
  process.send?.({ id, end } satisfies RunAnswer);
});

/** Such as with more arguments than the system takes. Of an aborted run nobody hears. */
const couldNotRun = (cause: NodeJS.ErrnoException): RunEnd => ({
  stdout: '',
  stderr: '',
  isDone: false,
  killed: false,
  code: cause.code,
  cause,
});

process.on('disconnect', () => process.exit());
collectAtRest();
// On Windows they reach the whole terminal, and the main process may need git until it has quit.
for (const signal of ['SIGINT', 'SIGHUP'] as const) process.on(signal, () => {});
