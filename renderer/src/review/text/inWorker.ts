import type { FileAnswer, FileJob, FileJobs } from './fileWorker';
// Inline, since a page that was opened as a file may load no other one. The bundler makes the export.
// oxlint-disable-next-line import/default
import FileWorker from './fileWorker?worker&inline';

const waiting = new Map<number, { resolve: (result: never) => void; reject: (reason: Error) => void }>();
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
  return new Promise((resolve, reject) => waiting.set(job.id, { resolve, reject }));
}

function startWorker(): Worker {
  const started = new FileWorker();
  started.addEventListener('message', ({ data }: MessageEvent<FileAnswer>) => {
    const job = waiting.get(data.id);
    waiting.delete(data.id);
    if ('failure' in data) job?.reject(new Error(data.failure));
    else job?.resolve(data.result);
  });
  return started;
}
