import type { FileJob, FileJobs } from './fileWorker';
// Inline, since a page that was opened as a file may load no other one. The bundler makes the export.
// oxlint-disable-next-line import/default
import FileWorker from './fileWorker?worker&inline';

const waiting = new Map<number, (result: never) => void>();
let worker: Worker | undefined;
let lastId = 0;

/** Does the work of that name beside the page. */
export function inWorker<Name extends keyof FileJobs>(
  name: Name,
  ...given: Parameters<FileJobs[Name]>
): Promise<ReturnType<FileJobs[Name]>> {
  worker ??= startWorker();
  const job: FileJob<Name> = { id: ++lastId, name, given };
  worker.postMessage(job);
  return new Promise((resolve) => waiting.set(job.id, resolve));
}

function startWorker(): Worker {
  const started = new FileWorker();
  started.addEventListener('message', ({ data }: MessageEvent<{ id: number; result: never }>) => {
    waiting.get(data.id)?.(data.result);
    waiting.delete(data.id);
  });
  return started;
}
