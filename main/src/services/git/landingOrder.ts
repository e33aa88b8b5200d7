import { SerialQueues } from '../../utils/serialQueues';

const queues = new SerialQueues<string>();

/** One landing at a time into each branch. A queue and no named lock, because a replay may outlast its time-out. */
export function inLandingOrder<Result>(
  projectPath: string,
  branch: string,
  work: () => Promise<Result>,
): Promise<Result> {
  return queues.of(`${projectPath}\0${branch}`).add(work);
}

/** For a quit. Git would end its part alone, but nobody would settle what follows from it. */
export const landingsEnded = (): Promise<void> => queues.idle();
