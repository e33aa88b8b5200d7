/*
 * Stores the files attached to an idea in a folder for that idea and answers with a record of
 * each. A file arrives as a data URL, is decoded, and is written under a random name. The files
 * are taken one after another, so the records keep the order of the request. An error ends the
 * request, and files written before it stay on disk.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { IdeaAttachment } from '../../../shared/types/backlog';
import type { Messaging } from '../shell';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import { OWNER_ONLY_FOLDER } from '../utils/ownerOnly';
import { attachmentExtension, dataUrlBytes } from './chat/attachmentFiles';
import { answerRequests } from './requests';

export function registerIdeaAttachmentHandlers(messaging: Pick<Messaging, 'handle'>): void {
  answerRequests(messaging, {
    'ideas:save-attachments': async (ownerKey, files) => {
      const folder = getHalvoranSubdirectory('artifacts', 'ideas', ownerSegment(ownerKey));
      await mkdir(folder, OWNER_ONLY_FOLDER);
      const saved: IdeaAttachment[] = [];
      for (const { name, type, dataUrl } of files) {
        const id = randomUUID();
        // The user's own name for it is for people only, as two files may share one.
        const extension = attachmentExtension(type.startsWith('image/') ? '' : name, type, 'bin');
        const fileName = `${id}.${extension}`;
        const path = join(folder, fileName);
        const bytes = dataUrlBytes(dataUrl);
        // With `wx` the write fails when the file exists, so nothing is ever overwritten.
        await writeFile(path, bytes, { flag: 'wx' });
        // The size is that of the decoded bytes, not of the longer data URL. A file without a name
        // is shown under its stored one.
        saved.push({ id, name: name || fileName, path, type, size: bytes.length });
      }
      return saved;
    },
  });
}

/** What names the idea, as the name of one folder. */
function ownerSegment(ownerKey: string): string {
  // Each run of other characters becomes one dash, and dashes at the ends go: "../a b" turns into
  // "-a-b" and then "a-b". No dot or slash is left to lead out of the folder. A key with nothing
  // usable becomes "unknown". "a b" and "a/b" share a folder, where the random file names keep
  // their files apart.
  return ownerKey.replace(/[^A-Za-z0-9_-]+/g, '-').replace(/^-+|-+$/g, '') || 'unknown';
}
