import PQueue from 'p-queue';

const queues = new Map<string, PQueue>();

/** One landing at a time into each branch. A queue and no named lock, because a replay may outlast its time-out. */
export function inLandingOrder<Result>(
  projectPath: string,
  branch: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const name = `${projectPath}\0${branch}`;
  const queue = queues.get(name) ?? new PQueue({ concurrency: 1 });
  queues.set(name, queue);
  return queue.add(work);
}
