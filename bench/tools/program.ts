/** The whole program as `npm start` has it, with the real agent, for what can only be measured in its window. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { DatabaseService } from '../../main/src/database';
import { RunningApp } from '../../test/app/runningApp';
import { installedClaude, startModel } from './claude';

export interface Preparation<Prepared> {
  /** What the model says. */
  speak?: Parameters<typeof startModel>[1];
  /** Fills the database before the program starts. The repository holds a file, notes.txt. */
  prepare: (records: DatabaseService, repository: string) => Prepared;
}

/** Builds and starts the program, and removes everything after the measurement. */
export async function measureProgram<Prepared>(
  { speak, prepare }: Preparation<Prepared>,
  measure: (app: RunningApp, prepared: Prepared) => Promise<void>,
): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'halvoran-bench-'));
  const program = resolve('dist/bench-program'); // where it finds its packages
  const model = await startModel(folder, speak);
  try {
    execFileSync(process.execPath, ['scripts/build.mjs', '--out', program], {
      env: { ...process.env, NODE_ENV: 'production' },
    });
    writeFileSync(join(folder, 'config.json'), JSON.stringify({ claudeExecutablePath: installedClaude() }));
    const prepared = fillDatabase(folder, prepare);
    const app = await RunningApp.start({ dataDirectory: folder, program, env: model.env });
    try {
      await measure(app, prepared);
    } finally {
      await app.quit();
    }
  } finally {
    model.stop();
    rmSync(program, { recursive: true, force: true });
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  }
}

/** That of a program whose data lies in `folder`. */
export function fillDatabase<Prepared>(folder: string, prepare: Preparation<Prepared>['prepare']): Prepared {
  const records = new DatabaseService(join(folder, 'sessions.db'));
  records.initialize();
  const prepared = prepare(records, makeRepository(join(folder, 'project')));
  records.close();
  return prepared;
}

function makeRepository(path: string): string {
  const git = (...question: string[]) => execFileSync('git', ['-C', path, ...question]);
  execFileSync('git', ['init', '--quiet', path]);
  writeFileSync(join(path, 'notes.txt'), 'Water the tea.\n');
  git('add', '.');
  git('-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', 'commit', '--quiet', '--message=First');
  return path;
}
