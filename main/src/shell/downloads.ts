import { constants, mkdirSync } from 'node:fs';
import { copyFile, rm } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { type DevToolsSession, whileItLasts } from './devToolsPipe';

/** A file that a page gives to the person. It is on its way already, but nobody sees it before they want it. */
export interface Download {
  /** As the page calls it. */
  name: string;
  /** Answers where it lies. Never replaces another file. Rejects when the file did not arrive whole. */
  saveIn(folder: string): Promise<string>;
  refuse(): void;
}

export interface BeginningDownload {
  guid: string;
  suggestedFilename: string;
}

/** `waitingFolder` is where the browser puts files until the person has decided. */
export function downloadOf(
  { guid, suggestedFilename }: BeginningDownload,
  session: DevToolsSession,
  waitingFolder: string,
  browserContextId?: string,
): Download {
  const hasArrived = new Promise<boolean>((resolve) => {
    const look = (progress: { guid: string; state: string }) => {
      if (progress.guid !== guid || progress.state === 'inProgress') return;
      session.off('Browser.downloadProgress', look);
      resolve(progress.state === 'completed');
    };
    session.on('Browser.downloadProgress', look);
  });
  const waiting = join(waitingFolder, guid);
  const { base: name } = parse(suggestedFilename);
  const remove = () => rm(waiting, { force: true });
  return {
    name,
    async saveIn(folder) {
      if (!(await hasArrived)) throw new Error(`“${name}” did not arrive whole.`);
      const path = await copyUnder(name, waiting, folder);
      await remove();
      return path;
    },
    refuse() {
      whileItLasts(session.send('Browser.cancelDownload', { guid, browserContextId }));
      void hasArrived.then(remove).catch(() => {}); // the next start empties the folder
    },
  };
}

async function copyUnder(name: string, from: string, folder: string): Promise<string> {
  mkdirSync(folder, { recursive: true });
  const { name: stem, ext } = parse(name);
  for (let count = 0; ; count++) {
    const path = join(folder, count === 0 ? name : `${stem} (${count})${ext}`);
    try {
      await copyFile(from, path, constants.COPYFILE_EXCL);
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}
