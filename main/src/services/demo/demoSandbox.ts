import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { runGit } from '../../utils/commandRunner';
import { getHalvoranSubdirectory } from '../../utils/halvoranDirectory';
import { OWNER_ONLY_FOLDER } from '../../utils/ownerOnly';
import { demoCommit } from './demoCommit';
import { SEED_FILES } from './seedFiles';

export interface DemoEnvironment {
  /** Does not exist before the database is opened. */
  databasePath: string;
  /** The repository of the sample project. */
  projectPath: string;
}

const PROJECT = 'acme-habits';
const DATABASE = 'demo.db';

/**
 * Makes the sandbox anew. It deletes the one before, so it may run only in the process that holds the data
 * directory. Whatever else lies in the folder is somebody's own.
 */
export function resetDemoEnvironment(): DemoEnvironment {
  const folder = getHalvoranSubdirectory('demo');
  const projectPath = join(folder, PROJECT);
  mkdirSync(folder, OWNER_ONLY_FOLDER);
  const ours = readdirSync(folder).filter((name) => name === PROJECT || name.startsWith(DATABASE));
  for (const name of ours) rmSync(join(folder, name), { recursive: true, maxRetries: 3 });
  for (const [file, text] of Object.entries(SEED_FILES)) {
    const path = join(projectPath, file);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, text);
  }
  runGit(projectPath, ['init', '--quiet', '--initial-branch=main']);
  demoCommit(projectPath, 'Track habits');
  return { databasePath: join(folder, DATABASE), projectPath };
}
