/** What we say to `bd`, word for word. */
import type { IssueContentPatch, IssueDraft } from './adapterTypes';
import { TrackerApiError } from './errors';

/** Where an issue keeps the key that it was filed under. */
export const CLIENT_KEY_METADATA_FIELD = 'halvoran_client_key';

export interface BdCommand {
  verb: string;
  args: string[];
  /** It answers with every issue of the workspace. */
  isListing?: boolean;
}

/** Comes before every verb. Without the commit a write would have no place in the history that guards the next one. */
export function commonPrefix(workspacePath: string): string[] {
  return ['-C', workspacePath, '--dolt-auto-commit', 'on'];
}

export const VERSION: BdCommand = { verb: 'version', args: [] };
export const WHERE: BdCommand = { verb: 'where', args: ['--json'] };
export const INIT = ['init', '--stealth'];
export const METRICS_OFF = ['metrics', 'off'];

/** Closed issues included, and all of them: one that is missing counts as deleted. */
export function list(...filter: string[]): BdCommand {
  return { verb: 'list', args: ['--all', '--json', '--limit', '0', ...filter], isListing: true };
}

export function listChangedSince(since: string): BdCommand {
  return list('--updated-after', normalizeCursor(since));
}

export function listFiledUnder(clientKey: string): BdCommand {
  return list('--metadata-field', `${CLIENT_KEY_METADATA_FIELD}=${clientKey}`);
}

export function show(id: string): BdCommand {
  return { verb: 'show', args: [checkedId(id), '--json'] };
}

export function newestChange(id: string): BdCommand {
  return { verb: 'history', args: [checkedId(id), '--limit', '1', '--json'] };
}

export function create(
  { title, description, priority, category }: IssueDraft,
  clientKey: string,
  parentId?: string,
): BdCommand {
  const args = [
    ...(parentId === undefined ? [] : ['--parent', checkedId(parentId)]),
    ...(description === null ? [] : ['--description', description]),
    ...(priority === undefined ? [] : ['--priority', priority]),
    ...(category === undefined ? [] : ['--type', category]),
    ...['--metadata', JSON.stringify({ [CLIENT_KEY_METADATA_FIELD]: clientKey }), '--json'],
  ];
  // A title may look like an option, and one of them reads files.
  return { verb: 'create', args: [...args, '--', title] };
}

/** Null when nothing is left to write: an issue always has a priority and a type. */
export function updateContent(id: string, patch: IssueContentPatch): BdCommand | null {
  const { title, description, priority, category } = patch;
  const args = [
    ...(title === undefined ? [] : ['--title', title]),
    ...(description === undefined ? [] : ['--description', description ?? '']),
    ...(priority == null ? [] : ['--priority', priority]),
    ...(category == null ? [] : ['--type', category]),
  ];
  return args.length === 0 ? null : { verb: 'update', args: [checkedId(id), ...args, '--json'] };
}

/** In the order in which they are run. */
export function moveTo(id: string, from: string, to: string): BdCommand[] {
  const command = (verb: string, ...args: string[]) => ({ verb, args: [checkedId(id), ...args, '--json'] });
  if (from === to) return [];
  if (to === 'closed') return [command('close')];
  const reopened = from === 'closed' ? [command('reopen')] : [];
  return reopened.length > 0 && to === 'open' ? reopened : [...reopened, command('update', '--status', to)];
}

/**
 * In UTC and whole seconds. `bd` reads a bare date as midnight on this computer's clock, and answers a date that it
 * cannot read with the whole workspace.
 */
export function normalizeCursor(text: string): string {
  const time = new Date(text);
  const isInstant = /^\d{4}-\d{2}-\d{2}(T.*(Z|[+-]\d{2}:?\d{2}))?$/i.test(text);
  if (!isInstant || Number.isNaN(time.getTime()))
    throw new TrackerApiError('beads', null, `"${text}" names no moment to list changes from`);
  return `${time.toISOString().slice(0, 19)}Z`;
}

function checkedId(id: string): string {
  if (id === '' || id.startsWith('-')) throw new TrackerApiError('beads', 404, `"${id}" is no issue's id`);
  return id;
}
