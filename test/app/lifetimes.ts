import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterAll, afterEach, beforeAll, onTestFinished, type RunnerTask } from 'vitest';
import { temporaryFolder } from '../builders';
import { type AppOptions, RunningApp } from './runningApp';

const failures = fileURLToPath(new URL('../../dist/failures', import.meta.url));

/** Starts the program for this test alone, on an empty data directory unless one is given. */
export async function startApp(options: Partial<AppOptions> = {}): Promise<RunningApp> {
  const app = await RunningApp.start({ dataDirectory: temporaryFolder('halvoran-data-'), ...options });
  onTestFinished(async ({ task }) => {
    await keepTracesOfFailure(app, task);
    await app.end();
  });
  return app;
}

/** Starts the program once for all tests of a file. Call the answer to get it. */
export function sharedApp(options: Partial<AppOptions> = {}): () => RunningApp {
  let app: RunningApp;
  beforeAll(async () => {
    const dataDirectory = mkdtempSync(join(tmpdir(), 'halvoran-data-'));
    app = await RunningApp.start({ dataDirectory, ...options });
  });
  afterEach(({ task }) => keepTracesOfFailure(app, task));
  afterAll(async () => {
    await app.end();
    rmSync(app.dataDirectory, { recursive: true, force: true, maxRetries: 3 });
  });
  return () => app;
}

async function keepTracesOfFailure(app: RunningApp, test: RunnerTask): Promise<void> {
  if (test.result?.state !== 'fail') return;
  const folder = join(failures, test.name.replace(/[^\w-]+/g, '-').slice(0, 80));
  await app.keepTraces(folder);
  console.error(`The window's picture, the log and the page's console are in ${folder}`);
}
