import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

const LOOK_MS = 10_000;
/** Of one core. A program that only waits takes less, and one that somebody types into takes more. */
const WORKING_SHARE = 0.03;
/** The first leaves what it has freed scattered among the rest, the second joins it. */
const COLLECTIONS = 2;

/**
 * Gives back what this process no longer uses once it has come to rest. V8 by itself collects when it needs space or
 * after some minutes, and until then a resting program holds half as much again as it needs.
 */
export function collectAtRest(): void {
  setFlagsFromString('--expose-gc'); // for contexts made from now on
  let collections = 0;
  let before = process.cpuUsage();
  const look = () => {
    const { user, system } = process.cpuUsage(before);
    if ((user + system) / 1000 > LOOK_MS * WORKING_SHARE) collections = 0;
    else if (collections++ < COLLECTIONS) runInNewContext('gc()');
    before = process.cpuUsage();
  };
  setInterval(look, LOOK_MS).unref();
}
