/** What a call of OMP or pi is about: the files that it edits, and the addresses that it names. */
import { sep } from 'node:path';
import { isRecord } from '../../../../../../shared/utils/isRecord';

export interface ToolCall {
  toolName: string;
  input: Record<string, unknown>;
}

/** What stands there is written by the agent into a file. It names nothing. */
const BODIES: Record<string, readonly string[]> = {
  write: ['content'],
  edit: ['old_string', 'new_string', 'oldText', 'newText'],
  ast_edit: ['pat', 'out'],
};

const SECTION = /^\[(?<path>[^#]+)#[0-9A-F]{4}\]$/i;
const MOVE = /^MV (?<path>.+)$/;
const CHANGE = /^(PUT|CUT) [^[\]]+$|^REM$|^$/;

/**
 * The files that an edit changes. Undefined unless each is named in the one way that OMP reads as it is written:
 * `@/etc`, `:/etc`, `[/etc#1A2B]` and `*** Update File: /etc` mean "/etc" to it as well.
 */
export function editedFiles({ toolName, input }: ToolCall): string[] | undefined {
  const files = valuesOf(input, ['path', 'paths'], BODIES[toolName] ?? []);
  if (typeof input['input'] === 'string') {
    for (const line of namingLines(input['input'])) {
      const path = (SECTION.exec(line) ?? MOVE.exec(line))?.groups?.path;
      if (path === undefined && !CHANGE.test(line)) return undefined;
      if (path !== undefined) files.push(path);
    }
  }
  return files.length > 0 && files.every(isPlainPath) ? files : undefined;
}

function isPlainPath(path: unknown): path is string {
  if (typeof path !== 'string') return false;
  const plain = path.replaceAll(sep, '/');
  return /^[\p{L}\p{N}_./(-]/u.test(plain) && !/[:;*?#"'\\{}]|[^\S ]|^[./]*$/.test(plain);
}

/** Everything but the rows that become text of the file. */
const namingLines = (patch: string): string[] => patch.split(/\r?\n/).filter((line) => !line.startsWith('+'));

/** OMP mends `https:/host` and `www.host`, where a file would be expected, and asks the network. */
const ADDRESS = /[a-z0-9+.-]:\/\/|https?:\/|(?<![\w./-])www\./i;

/** Whether the call names an address anywhere, such as `ssh://host/file`. */
export function hasUriSchemeTarget({ toolName, input }: ToolCall): boolean {
  const patch = input['input'];
  const naming =
    toolName === 'edit' && typeof patch === 'string' ? { ...input, input: namingLines(patch) } : input;
  return hasAddress(naming, BODIES[toolName] ?? [], new Set());
}

function hasAddress(value: unknown, skippedKeys: readonly string[], seen: Set<object>): boolean {
  if (typeof value === 'string') return ADDRESS.test(value);
  if (typeof value !== 'object' || value === null || seen.has(value)) return false;
  seen.add(value);
  return Object.entries(value).some(
    ([key, member]) => !skippedKeys.includes(key) && hasAddress(member, skippedKeys, seen),
  );
}

/** What stands under these keys, at any depth. */
function valuesOf(value: unknown, keys: readonly string[], skippedKeys: readonly string[]): unknown[] {
  if (Array.isArray(value)) return value.flatMap((member) => valuesOf(member, keys, skippedKeys));
  if (!isRecord(value)) return [];
  return Object.entries(value).flatMap(([key, member]) => {
    if (skippedKeys.includes(key)) return [];
    return keys.includes(key) ? [member].flat() : valuesOf(member, keys, skippedKeys);
  });
}
