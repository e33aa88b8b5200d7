/**
 * Puts a daily backup in the place of the database: `node restoreBackup.js 2025-01-31 [--halvoran-dir PATH]`.
 * The program must not be running; the old database is kept.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { restoreDatabase } from './services/backups/databaseRestore';
import { isPackaged, resourcesPath } from './shell';
import { InstanceLock } from './shell/instanceLock';
import { getHalvoranDirectory } from './utils/halvoranDirectory';
import { setHostApplication } from './utils/hostApplication';

setHostApplication({ isPackaged: isPackaged(), resourcesPath: resourcesPath() });
const dataDirectory = getHalvoranDirectory();
const backupsDir = join(dataDirectory, 'backups');
/**
 * The day becomes part of the name: 2025-01-31 gives `sessions-2025-01-31.db`. Without an argument
 * the name holds `undefined`, finds no file and so ends in the list of days.
 */
const backupPath = join(backupsDir, `sessions-${process.argv[2]}.db`);

if (!existsSync(backupPath)) {
  // With one name per line, `$` matches at the end of each, so `sessions-2025-01-31.db` yields its
  // day and a name that goes on after `.db` yields none.
  const days = existsSync(backupsDir)
    ? readdirSync(backupsDir)
        .join('\n')
        .match(/\d{4}-\d\d-\d\d(?=\.db$)/gm)
    : null;
  fail(`Name the day to go back to. There are backups of: ${days?.join(', ') ?? 'no day'}`);
}
/**
 * Held until the restore is done, so that the program cannot take the same lock in between.
 */
const lock = InstanceLock.acquire(dataDirectory);
if (!lock) fail('Quit Halvoran first.');
const kept = await restoreDatabase({
  backupPath,
  deltaDir: join(backupsDir, 'raw-events'),
  databasePath: join(dataDirectory, 'sessions.db'),
});
lock.release();
console.log(`Restored.${kept ? ` The database until now is kept as ${kept}` : ''}`);

/**
 * The return type `never` lets the compiler treat `lock` as present after the check.
 */
function fail(reason: string): never {
  console.error(reason);
  process.exit(1);
}
