import { type ParsedFile, parseDiff } from './parseDiff';

/** By path. Colours nothing, and so is quick for many files. */
export const fingerprintsOf = (diff: string): Map<string, string> =>
  new Map(parseDiff(diff).map((file) => [file.path, fingerprintOf(file)]));

/**
 * Tells whether the same lines are still new and gone. Where they stand does not matter, nor whether they were staged
 * or committed meanwhile, so what somebody has read once stays read.
 */
export function fingerprintOf({ passages, contents }: ParsedFile): string {
  const changed = passages
    .flatMap(({ lines }) => lines)
    .filter(({ kind, text }) => kind === 'removed' || (kind === 'added' && text !== ''))
    .map(({ kind, text }) => `${kind}${text}`);
  return hash(changed.join('\n') || contents);
}

/** FNV-1a, twice: with 32 bits alone two versions of a file could meet by chance. */
export function hash(text: string): string {
  let low = 0x811c9dc5;
  let high = 0x9dc5811c;
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at);
    low = Math.imul(low ^ code, 0x01000193);
    high = Math.imul(high ^ code ^ (low >>> 16), 0x01000193);
  }
  return (low >>> 0).toString(36) + (high >>> 0).toString(36);
}
