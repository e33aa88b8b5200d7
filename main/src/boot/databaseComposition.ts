import { DatabaseService, setDatabaseService } from '../database';
import { keepLogShort } from '../database/log';
import type { AppServices } from '../ipc/services';
import { getBootDatabasePath, getDemoBootError } from '../services/demo/demoBoot';
import type { ShellApp } from '../shell';
import { shippedFile } from '../utils/shippedFile';
import { restoreBeforeOpening } from './backupRestore';
import type { BootHooks } from './bootStep';

declare module '../ipc/services' {
  interface AppServices {
    databaseService: DatabaseService;
  }
}

/** The user decides about a database that a newer release has written, before anything in it is touched. */
export async function openDatabase(services: AppServices): Promise<BootHooks> {
  const { logger, shell } = services;
  const demoError = getDemoBootError();
  if (demoError) logger.warn(`[Main] The demonstration is not available: ${demoError}`);
  if ((await restoreBeforeOpening(services)) === 'quit') return endStart(shell.app);
  const database = new DatabaseService(getBootDatabasePath(), logger);
  // Whoever copies the file alone has all the work in it. Until the very end somebody may still write.
  shell.app.on('exiting', () => database.close());
  if (database.readSchemaVersionStatus().tooNew) {
    const [quit, openAnyway] = [0, 1];
    const answer = await shell.desktop.showMessageBox(null, {
      message: 'This data was written by a newer version of Halvoran.',
      detail: 'Opening it with this version may lose what only the newer one knows.',
      buttons: ['Quit', 'Open Anyway'],
      cancelId: quit,
    });
    if (answer !== openAnyway) {
      database.close();
      return endStart(shell.app);
    }
  }
  database.initialize();
  setDatabaseService(database);
  services.databaseService = database;
  services.rpcContext.db = database.getDb();

  let leaveLog: (() => Promise<void>) | undefined;
  return {
    afterFirstPaint() {
      leaveLog = keepLogShort(database.getDb(), shippedFile('logMover.js'));
    },
    stop: () => leaveLog?.(), // a start that follows may put a backup in the place of the file
  };
}

/** Never answers, so nothing of the start follows. */
function endStart(app: ShellApp): Promise<never> {
  app.exit();
  return new Promise(() => {});
}
