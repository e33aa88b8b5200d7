import type { LoggerLike } from '../../../shared/types/seams';

/** For work that nobody waits for. A failure is logged, never lost. */
export function inBackground(what: string, logger: LoggerLike, work: () => unknown): void {
  const running = (async () => work())();
  running.catch((error) => logger.warn(`${what} failed`, { error: String(error) }));
}

/** Repeats `job` until the returned function is called. */
export function every(intervalMs: number, logger: LoggerLike, job: () => unknown): () => void {
  const timer = setInterval(() => inBackground('timed job', logger, job), intervalMs);
  return () => clearInterval(timer);
}
