/** Runs `bd`, one call at a time in each workspace, and reads its answers. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { type CapturedOutput, RunFailure, type RunOptions, runToolCapture } from '../../utils/commandRunner';
import { errorMessage } from '../../utils/errorMessage';
import { SerialQueues } from '../../utils/serialQueues';
import { TRACKER_REQUEST_TIMEOUT_MS } from './adapterTypes';
import { type BdCommand, commonPrefix, INIT, METRICS_OFF, newestChange, WHERE } from './beadsCommands';
import { TrackerApiError, TrackerAuthError } from './errors';

export const MIN_BD_VERSION = '1.2.2';
export const BEADS_REQUEST_TIMEOUT_MS = TRACKER_REQUEST_TIMEOUT_MS;
/** How long a call that was told to end may take to do so. */
const KILL_DELAY_MS = 5_000;
const LISTING_MAX_BYTES = 64 * 1024 * 1024;
const ANSWER_MAX_BYTES = 10 * 1024 * 1024;

export type BdExec = (
  tool: string,
  directory: string,
  args: readonly string[],
  options: RunOptions,
) => Promise<CapturedOutput>;

export const defaultBdExec: BdExec = runToolCapture;

export type BdRow = Record<string, unknown>;

/** What tells one workspace from another that stands in the same folder later. */
export interface BeadsIdentity {
  /** The `.beads` folder. */
  directory: string;
  /** Begins the id of every issue. */
  prefix: string;
  instanceId: string;
}

export interface BeadsToolOptions {
  workspacePath: string;
  execImpl?: BdExec;
  readFileImpl: (path: string) => Promise<string>;
  timeoutMs?: number;
}

const NO_WORKSPACE =
  '`bd where` did not report a workspace path and prefix — this project has no resolvable beads workspace. ' +
  'Run `bd init` in it, then re-detect.';

/** `bd` locks the whole workspace even to read, so calls side by side would only wait for each other. */
const workspaces = new SerialQueues<string>();

export function inTurn<Result>(workspacePath: string, work: () => Promise<Result>): Promise<Result> {
  return workspaces.runInTurn(workspacePath, work);
}

/** Makes a workspace in a folder, and leaves no trace of it in the repository's history. */
export function initializeBeadsWorkspace(folder: string, execImpl = defaultBdExec): Promise<void> {
  return inTurn(folder, async () => {
    await run(execImpl, 'bd', folder, INIT);
    await run(execImpl, 'bd', folder, METRICS_OFF).catch(() => {}); // the workspace is there all the same
  });
}

/** Its calls belong into a turn of the workspace. */
export class BeadsTool {
  private readonly execImpl: BdExec;

  constructor(private readonly options: BeadsToolOptions) {
    this.execImpl = options.execImpl ?? defaultBdExec;
  }

  /** What `bd` printed. */
  async say({ verb, args, isListing }: BdCommand): Promise<string> {
    const { workspacePath, timeoutMs } = this.options;
    const limits = { timeoutMs, maxBuffer: isListing ? LISTING_MAX_BYTES : ANSWER_MAX_BYTES };
    const words = [...commonPrefix(workspacePath), verb, ...args];
    return (await run(this.execImpl, 'bd', workspacePath, words, limits)).stdout;
  }

  async data(command: BdCommand): Promise<unknown> {
    return requireEnvelope(command.verb, await this.say(command));
  }

  async rows(command: BdCommand): Promise<BdRow[]> {
    const data = await this.data(command);
    if (Array.isArray(data)) return data.filter(isRecord);
    const problem = `bd ${command.verb} returned a non-array envelope payload; expected an array of rows.`;
    throw new TrackerAuthError('beads', null, problem);
  }

  /** The newest commit of the whole workspace, as an issue's history names it. Null when there is none to be had. */
  async head(issueId: string): Promise<string | null> {
    try {
      const data = parseEnvelope(await this.say(newestChange(issueId)));
      const newest: unknown = Array.isArray(data) ? data[0] : undefined;
      return isRecord(newest) && typeof newest.CommitHash === 'string' ? newest.CommitHash : null;
    } catch (error) {
      if (isUnknownIdFailure(error)) return null;
      throw error;
    }
  }

  async identity(): Promise<BeadsIdentity> {
    const data = await this.data(WHERE);
    const { path: directory, prefix } = isRecord(data) ? data : {};
    if (typeof directory !== 'string' || typeof prefix !== 'string' || !directory || !prefix)
      throw new TrackerAuthError('beads', null, NO_WORKSPACE);
    return { directory, prefix, instanceId: await this.instanceId(join(directory, 'metadata.json')) };
  }

  /** The name of who works in this repository; empty when git knows none. */
  async gitUserName(): Promise<string> {
    const { workspacePath, timeoutMs } = this.options;
    const question = ['config', 'user.name'];
    const answer = await run(this.execImpl, 'git', workspacePath, question, { timeoutMs }).catch(() => null);
    return answer?.stdout.trim() ?? '';
  }

  private async instanceId(file: string): Promise<string> {
    const refusal = (problem: string) => new TrackerAuthError('beads', null, problem);
    let text: string;
    try {
      text = await this.options.readFileImpl(file);
    } catch (error) {
      const reason = errorMessage(error);
      throw refusal(
        `could not read ${file}, which carries this workspace's immutable database id: ${reason}`,
      );
    }
    const metadata = parsedJson(text);
    if (metadata === undefined) throw refusal(`${file} is not valid JSON`);
    const { project_id: id } = isRecord(metadata) ? metadata : {};
    if (typeof id === 'string' && id !== '') return id;
    throw refusal(
      `${file} carries no project_id — halvoran binds a beads connection to that id, so a workspace without one ` +
        'cannot be synced safely.',
    );
  }
}

interface Limits {
  timeoutMs?: number;
  maxBuffer?: number;
}

async function run(
  execImpl: BdExec,
  tool: 'bd' | 'git',
  directory: string,
  args: readonly string[],
  { timeoutMs = BEADS_REQUEST_TIMEOUT_MS, maxBuffer = ANSWER_MAX_BYTES }: Limits = {},
): Promise<CapturedOutput> {
  const timers: NodeJS.Timeout[] = [];
  const options: RunOptions = {
    // An inherited folder or file would lead every project to the one workspace that it names.
    env: { BD_JSON_ENVELOPE: '1', BEADS_DIR: undefined, BEADS_DB: undefined },
    maxBuffer,
    killSignal: 'SIGKILL', // for an endless answer; one that takes too long is asked first
    onSpawn: (child) => {
      timers.push(setTimeout(() => child.kill('SIGTERM'), timeoutMs).unref());
      timers.push(setTimeout(() => child.kill('SIGKILL'), timeoutMs + KILL_DELAY_MS).unref());
    },
  };
  try {
    return await execImpl(tool, directory, args, options);
  } catch (error) {
    throw classified(error, directory, timeoutMs);
  } finally {
    timers.forEach(clearTimeout);
  }
}

/** `undefined` for a plain line, with which `bd` answers where it had nothing to do. */
function parseEnvelope(stdout: string): unknown {
  const envelope = parsedJson(stdout);
  if (!isRecord(envelope) || !('schema_version' in envelope)) return undefined;
  const { schema_version: version, data } = envelope;
  if (version === 1) return data;
  throw new TrackerAuthError(
    'beads',
    null,
    `bd emitted JSON schema_version ${JSON.stringify(version)}; this adapter is verified only against schema_version 1 ` +
      '(bd 1.2.2). Upgrade halvoran or pin an older bd.',
  );
}

function requireEnvelope(verb: string, stdout: string): unknown {
  const data = parseEnvelope(stdout);
  if (data !== undefined) return data;
  const said = JSON.stringify(stdout.slice(0, 200));
  throw new TrackerAuthError(
    'beads',
    null,
    `bd ${verb} did not emit a JSON envelope (got ${said}) — the installed bd is not the verified output contract.`,
  );
}

const UNKNOWN_ID = /no issues? (found )?match(es|ing)?\b/i;

export function isUnknownIdFailure(error: unknown): boolean {
  if (error instanceof TrackerApiError) return error.status === 404;
  return error instanceof RunFailure && (UNKNOWN_ID.test(error.stderr) || UNKNOWN_ID.test(reasonIn(error)));
}

/** What `bd` says of a failure on its standard output. */
function reasonIn({ stdout }: CapturedOutput): string {
  const envelope = parsedJson(stdout);
  const { data } = isRecord(envelope) ? envelope : {};
  return isRecord(data) && typeof data.error === 'string' ? data.error : '';
}

/** In a folder without a workspace every verb says so, and how to make one. */
const SAYS_NO_WORKSPACE = /\bbd init\b|no (active )?beads (database|workspace)/i;

/** Releases that are old enough fail before they can tell their version. */
const SAYS_TOO_OLD = /\bunknown (shorthand )?(flag|command)\b/i;

/** The command line stays out of the message: it holds whole texts. */
function classified(error: unknown, directory: string, timeoutMs: number): Error {
  const cause = { cause: error };
  const failure = (status: number | null, problem: string) =>
    new TrackerApiError('beads', status, problem, undefined, cause);
  const forTheUser = (problem: string) => new TrackerAuthError('beads', null, problem, cause);
  if (!(error instanceof RunFailure)) return failure(null, errorMessage(error));

  const said = reasonIn(error) || error.stderr.trim();
  if (isUnknownIdFailure(error)) return failure(404, said);
  if (error.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER')
    return failure(null, 'bd said more than can be read');
  if (error.killed) return failure(null, `bd timed out after ${timeoutMs}ms`);
  if (!existsSync(directory)) return forTheUser(`The folder ${directory} is gone.`);
  if (error.code === 'ENOENT' || error.code === 'EACCES')
    return forTheUser('The tool `bd` was not found on this computer. Install beads, then try again.');
  if (SAYS_TOO_OLD.test(said))
    return forTheUser(
      `This \`bd\` is too old: beads ${MIN_BD_VERSION} or newer is required. Upgrade it, then try again.`,
    );
  if (SAYS_NO_WORKSPACE.test(said)) return forTheUser(NO_WORKSPACE);
  return failure(null, said || `bd ended with ${error.code ?? error.signal}`);
}
