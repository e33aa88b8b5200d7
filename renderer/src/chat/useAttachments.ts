import type { ClipboardEvent } from 'react';
import { counted } from '../components/words';
import { readAsDataUrl } from '../data/readAsDataUrl';
import { pathOfFile, requests } from '../data/requests';
import { draftOf, putBack, useDraft } from '../data/useDraft';
import { attempt } from '../overlays/toastMessages';
import { splitMessage } from './attachments';

/** Longer texts become a file, which the agent reads when it needs it. */
const LONGEST_PASTE = 6000;

export interface Attachments {
  paths: readonly string[];
  /** How long the pasted texts among them are: "240 lines". */
  lengths: ReadonlyMap<string, string>;
  add: (files: readonly File[]) => void;
  remove: (path: string) => void;
  /** Instead of those that are there. */
  put: (paths: readonly string[]) => void;
  /** Takes pictures and long texts; everything else is pasted as usual. */
  onPaste: (event: ClipboardEvent) => void;
}

/** Files that go with the next message. Like its text, they survive closing the window. `ownerId` keeps copies. */
export function useAttachments(draftKey: string, ownerId: string): Attachments {
  const [stored, store] = useDraft(filesKeyOf(draftKey));
  const paths = toPaths(stored);
  const [storedLengths, storeLengths] = useDraft(`${draftKey}:lengths`);
  const put = (next: readonly string[]) => store(next.join('\n'));
  const append = async (added: Promise<readonly string[]>) => addFiles(draftKey, await added);

  const add = (files: readonly File[]) => void attempt(() => append(pathsOf(files, ownerId)));
  return {
    paths,
    lengths: toLengths(storedLengths),
    add,
    remove: (path) => put(paths.filter((kept) => kept !== path)),
    put,
    onPaste: (event) => {
      const { files } = event.clipboardData;
      const text = event.clipboardData.getData('text/plain');
      if (files.length === 0 && text.length <= LONGEST_PASTE) return;
      event.preventDefault();
      if (files.length > 0) return add([...files]);
      const saved = async () => {
        const path = await requests.sessions.saveLargeText(ownerId, text);
        const kept = paths.filter((one) => toLengths(storedLengths).has(one));
        const lines = [...kept.map((one) => `${one}\t${toLengths(storedLengths).get(one)}`)];
        storeLengths([...lines, `${path}\t${counted(text.trimEnd().split('\n').length, 'line')}`].join('\n'));
        return [path];
      };
      void attempt(() => append(saved()));
    },
  };
}

/** For a message that did not arrive: its text and its files are where they were, beside what came meanwhile. */
export function putMessageBack(draftKey: string, message: string): void {
  const { text, paths } = splitMessage(message);
  putBack(draftKey, text);
  addFiles(draftKey, paths);
}

const filesKeyOf = (draftKey: string): string => `${draftKey}:files`;

const addFiles = (draftKey: string, added: readonly string[]): void =>
  draftOf(filesKeyOf(draftKey)).update((stored) => [...new Set([...toPaths(stored), ...added])].join('\n'));

const toLengths = (stored: string): ReadonlyMap<string, string> =>
  new Map(toPaths(stored).map((line) => line.split('\t') as [path: string, length: string]));

const toPaths = (stored: string): string[] => stored.split('\n').filter(Boolean);

/** Where the files lie. What lies nowhere, such as a picture from the clipboard, is written down first. */
async function pathsOf(files: readonly File[], ownerId: string): Promise<string[]> {
  const known = await Promise.all(files.map((file) => pathOfFile(file).catch(() => undefined)));
  const homeless = files.filter((_, index) => known[index] === undefined);
  const images = await Promise.all(
    homeless.map(async (file) => ({ name: file.name, type: file.type, dataUrl: await readAsDataUrl(file) })),
  );
  const written = images.length > 0 ? await requests.sessions.saveImages(ownerId, images) : [];
  return known.map((path) => path ?? written.shift()).filter((path) => path !== undefined);
}
