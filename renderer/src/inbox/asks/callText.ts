import { isRecord } from '../../../../shared/utils/isRecord';

/** Lines under a sign that says what becomes of them. */
export function marked(sign: string, lines: unknown): string {
  const text = textOf(lines).replace(/\n$/, '');
  return text && text.replace(/^/gm, `${sign} `);
}

export const textOf = (value: unknown): string =>
  typeof value === 'string' ? value : value === undefined ? '' : JSON.stringify(value, null, 2);

/** A path within the folder where the agent works goes by what follows the folder. */
export function pathWithin(folder: string | undefined, path: string): string {
  const isInside = folder && path.startsWith(folder) && /^[\\/]/.test(path.slice(folder.length));
  return isInside ? path.slice(folder.length + 1) : path;
}

/** The files that Codex changes, each with its lines. Of a new file it sends the bare text. */
export function patchesInWords(changes: unknown, folder?: string): string {
  const patches = Array.isArray(changes) ? changes.filter(isRecord) : [];
  return patches
    .map(({ path, kind, diff }) => {
      const type = isRecord(kind) ? kind.type : undefined;
      const lines = type === 'add' ? marked('+', diff) : type === 'delete' ? marked('−', diff) : textOf(diff);
      return [pathWithin(folder, textOf(path)), lines.trimEnd()].filter(Boolean).join('\n');
    })
    .join('\n\n');
}
