/** Reads and colours long files beside the page, which stays quick meanwhile. */
import { fingerprintsOf } from './fingerprint';
import { lineUpDiff, lineUpText } from './lineUp';

const JOBS = { lineUpDiff, lineUpText, fingerprintsOf };

export type FileJobs = typeof JOBS;

export interface FileJob<Name extends keyof FileJobs = keyof FileJobs> {
  id: number;
  name: Name;
  given: Parameters<FileJobs[Name]>;
}

addEventListener('message', ({ data: { id, name, given } }: MessageEvent<FileJob>) => {
  const job = JOBS[name] as (...given: FileJob['given']) => unknown;
  postMessage({ id, result: job(...given) });
});
