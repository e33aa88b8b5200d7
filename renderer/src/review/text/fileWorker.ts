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

export type FileAnswer = { id: number } & ({ result: never } | { failure: string });

addEventListener('message', ({ data: { id, name, given } }: MessageEvent<FileJob>) => {
  const job = JOBS[name] as (...given: FileJob['given']) => never;
  try {
    postMessage({ id, result: job(...given) } satisfies FileAnswer);
  } catch (error) {
    postMessage({ id, failure: String(error) } satisfies FileAnswer); // or whoever asked would wait for ever
  }
});
