/*
 * Decides, before the database is opened, whether its file is to be replaced by a backup. The day
 * comes from a wish among the start arguments or, when the file is damaged or empty, from a
 * dialog. A restore that fails is logged and shown, and the start goes on; only the answer "Quit"
 * ends it.
 */
import { join } from 'node:path';
import { contentsInWords, dayInWords } from '../../../shared/types/backup';
import type { AppServices } from '../ipc/services';
import { backupPath, listBackupDays, listBackups } from '../services/backups/backupFolder';
import { readBackupWish } from '../services/backups/backupWish';
import { restoreDatabase } from '../services/backups/databaseRestore';
import { judgeDatabase } from '../services/backups/judgeDatabase';
import { isDemoBootActive } from '../services/demo/demoBoot';
import type { Shell } from '../shell';
import { errorMessage } from '../utils/errorMessage';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';

const backupsDir = () => getHalvoranSubdirectory('backups');

/** Goes back to the backup that this start is for, or that the user chooses because the data is gone. */
export async function restoreBeforeOpening({ shell, logger }: AppServices): Promise<'done' | 'quit'> {
  if (isDemoBootActive()) return 'done';
  const databasePath = getHalvoranSubdirectory('sessions.db');
  let day = readBackupWish(process.argv);
  // A wish settles the matter, so the present file is not judged and no dialog offers another day.
  const state = day ? 'usable' : judgeDatabase(databasePath);
  if (state !== 'usable') {
    const answer = await offerLatestBackup(shell, state);
    if (answer === 'Quit') return 'quit';
    // "Start with nothing" and the lack of a backup both leave the day unset, and the start goes
    // on without a restore.
    if (typeof answer === 'object') day = answer.day;
  }
  if (!day) return 'done';
  try {
    const days = listBackupDays(backupsDir());
    // The day comes from outside, so it must be among the backups on disk. The error lists those
    // that exist and is caught below like any failed restore.
    if (!days.includes(day)) throw new Error(`There are backups of: ${days.join(', ') || 'no day'}.`);
    const kept = await restoreDatabase({
      backupPath: backupPath(backupsDir(), day),
      deltaDir: join(backupsDir(), 'raw-events'),
      databasePath,
    });
    logger.info(
      `[Main] Went back to the backup of ${day}.${kept ? ` The data until then is in ${kept}` : ''}`,
    );
  } catch (error) {
    logger.error(`[Main] The backup of ${day} could not be opened`, { error: errorMessage(error) });
    await shell.desktop.showMessageBox(null, {
      message: 'The backup could not be opened.',
      detail: `${errorMessage(error)}\n\nYour data is as it was.`,
      buttons: ['Go on'],
    });
  }
  return 'done';
}

const LOSSES = {
  damaged: { message: 'The file with your data is damaged.', furtherAnswers: [] },
  empty: { message: 'Your data is gone, but there are backups.', furtherAnswers: ['Start with nothing'] },
} as const;

/** Undefined when no backup holds anything. */
async function offerLatestBackup(shell: Shell, state: keyof typeof LOSSES) {
  // Takes the first in the list's order that holds at least one project; backups with unknown
  // contents or with 0 projects are passed over.
  const backup = listBackups(backupsDir()).find(({ holds }) => holds && holds.projects > 0);
  if (!backup?.holds) return undefined;
  const { message, furtherAnswers } = LOSSES[state];
  // Buttons and answers share their index. For an empty file they are Quit, Start with nothing and
  // the backup, so the default is 2; for a damaged one the default is 1. Closing the dialog counts
  // as 0, Quit.
  const answers = ['Quit', ...furtherAnswers, backup] as const;
  const chosen = await shell.desktop.showMessageBox(null, {
    message,
    detail: `The latest is of ${dayInWords(backup.day)}: ${contentsInWords(backup.holds)}. The file of now is kept beside it.`,
    buttons: answers.map((answer) => (typeof answer === 'string' ? answer : 'Open the backup')),
    defaultId: answers.length - 1,
    cancelId: 0,
  });
  return answers[chosen];
}
