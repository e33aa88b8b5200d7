import { removeTestBuild } from './build';

/** The built program of this test run (see build.ts) goes with it. */
export default function setup(): () => void {
  return () => removeTestBuild(process.pid);
}
