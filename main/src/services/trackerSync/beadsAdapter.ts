/*
 * Turns the operations of a tracker into `bd` commands, and the rows that `bd` prints into issues.
 * Whatever runs the tool does so inside `inTurn`, which queues work by workspace path. The private
 * helpers `read`, `readUnchanged`, `create` and `checkIdentity` take no turn themselves and rely
 * on the caller's. `getIssue` remembers a fingerprint of what it read, a later update compares it
 * with the stored row, and an update that went through drops it. Listings check the workspace's
 * identity after reading, creates before writing.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { userInfo } from 'node:os';
import type {
  TrackerFieldOptions,
  TrackerGroupListing,
  TrackerSelection,
  TrackerState,
  TrackerWorkspaceIdentity,
} from '../../../../shared/types/trackerSync';
import { canonicalJsonStringify } from '../../../../shared/utils/canonicalJson';
import { isRecord } from '../../../../shared/utils/isRecord';
import type {
  ClientKeyScope,
  IssueContentPatch,
  IssueDraft,
  IssueRevision,
  TrackerAdapter,
  TrackerContainerListing,
  TrackerIssue,
  TrackerNarrow,
} from './adapterTypes';
import * as commands from './beadsCommands';
import { type BdExec, type BdRow, type BeadsIdentity, BeadsTool, inTurn, MIN_BD_VERSION } from './beadsTool';
import { PROVIDER_CAPABILITIES } from './capabilities';
import { TrackerApiError, TrackerAuthError, TrackerRevisionMismatchError } from './errors';
import { deriveInitials } from './initials';

/**
 * A fixed id for the one container there is. Nothing in this adapter reads a container id out of a
 * selection, so every selection means the whole workspace.
 */
export const WORKSPACE_CONTAINER_ID = 'workspace';
/**
 * Texts, because `toIssue` also writes a row's priority as text, and the two have to compare
 * equal.
 */
export const BEADS_PRIORITIES = ['0', '1', '2', '3', '4'];
export const BEADS_CATEGORIES = ['task', 'feature', 'bug', 'chore', 'epic'];

/** New issues are "open", and the first of a group is the one that we write. */
const STATES: TrackerState[] = (
  [
    ['open', 'Open', 'backlog'],
    ['in_progress', 'In progress', 'started'],
    ['blocked', 'Blocked', 'started'],
    ['deferred', 'Deferred', 'backlog'],
    ['pinned', 'Pinned', 'backlog'],
    ['hooked', 'Hooked', 'backlog'],
    ['closed', 'Closed', 'completed'],
  ] as const
).map(([id, name, group]) => ({ id, name, group, color: null }));

/**
 * What the adapter needs to find its workspace and to recognise it. An expected value that is null
 * or absent is not compared.
 */
export interface BeadsAdapterOptions {
  workspacePath: string;
  /** The workspace that a connection is bound to. Nothing is expected before there is one. */
  expectedInstanceId?: string | null;
  /**
   * Compared separately from the instance, so a workspace whose prefix has changed is refused even
   * if its instance id still matches.
   */
  expectedPrefix?: string | null;
  expectedBeadsDir?: string | null;
  /**
   * Replaces the way `bd` is started, for instance to record its calls.
   */
  execImpl?: BdExec;
  readFileImpl?: (path: string) => Promise<string>;
  requestTimeoutMs?: number;
}

/** Speaks to the tool `bd` in a folder of this computer, which has one list of issues and no accounts. */
export class BeadsAdapter implements TrackerAdapter {
  readonly provider = 'beads';
  readonly capabilities = PROVIDER_CAPABILITIES.beads;
  private readonly tool: BeadsTool;
  /** What an issue held when it was last read, for the write that relies on it. */
  private readonly revisionsRead = new Map<string, string>();

  constructor(private readonly options: BeadsAdapterOptions) {
    const { workspacePath, execImpl, readFileImpl, requestTimeoutMs: timeoutMs } = options;
    // The encoding makes `readFile` give text. Without it the result would be a buffer.
    const read = readFileImpl ?? ((path: string) => readFile(path, 'utf8'));
    this.tool = new BeadsTool({ workspacePath, execImpl, readFileImpl: read, timeoutMs });
  }

  validateCredentials(): Promise<TrackerWorkspaceIdentity> {
    return this.inTurn(async (bd) => {
      // Comes first, so a tool that is too old is reported as such before anything else is asked
      // of it.
      requireVersion(await bd.say(commands.VERSION));
      const { instanceId, prefix } = await this.checkIdentity();
      // `||` rather than `??`, so that an empty git name also falls back to the name of the system
      // user.
      const actorLabel = (await bd.gitUserName()) || systemUserName();
      return { workspaceId: instanceId, workspaceName: prefix, actorLabel };
    });
  }

  /**
   * Builds one section with one group, and needs the tool just for the prefix, which serves as
   * name, key and source label.
   */
  async listGroups(): Promise<TrackerGroupListing> {
    const { prefix } = await this.inTurn(() => this.checkIdentity());
    const id = WORKSPACE_CONTAINER_ID;
    const selection: TrackerSelection = { containerId: id, narrowId: 'all', narrowKind: 'all' };
    const group = { id, name: prefix, key: prefix, sourceLabel: prefix, selection, stateScopeKey: id };
    return { sections: [{ label: 'Workspace', groups: [group] }] };
  }

  async listContainers(): Promise<TrackerContainerListing> {
    const { prefix } = await this.inTurn(() => this.checkIdentity());
    // The count is null, meaning unknown, because nothing here counts open issues.
    const container = { id: WORKSPACE_CONTAINER_ID, name: prefix, key: prefix, openIssueCount: null };
    return { containerLabel: 'Workspace', containers: [container] };
  }

  async listNarrows(_containerId: string): Promise<TrackerNarrow[]> {
    return [{ id: 'all', kind: 'all', name: 'Whole workspace · all issues', issueCount: null }];
  }

  async listStates(_selection: TrackerSelection): Promise<TrackerState[]> {
    // This is the shared array itself. A caller that changed it would change the answer for later
    // callers too.
    return STATES;
  }

  async listFieldOptions(): Promise<TrackerFieldOptions> {
    return { priorities: BEADS_PRIORITIES, categories: BEADS_CATEGORIES };
  }

  /**
   * One call brings whole rows, so nothing is gained by skipping settled issues, and the
   * `isSettled` parameter of the interface is left out.
   */
  async listIssues(_selection: TrackerSelection, sinceIso?: string): Promise<TrackerIssue[]> {
    const rows = await this.list(
      sinceIso === undefined ? commands.list() : commands.listChangedSince(sinceIso),
    );
    return rows.map(toIssue);
  }

  /**
   * Reads all rows in full, since a fingerprint can be formed only from the content. The time of
   * change is not part of it.
   */
  async listIssueRevisions(_selection: TrackerSelection): Promise<IssueRevision[]> {
    const rows = await this.list(commands.list());
    return rows.map((row) => ({ id: textOf(row.id), revision: beadsIssueFingerprint(row) }));
  }

  async listIssueIds(selection: TrackerSelection): Promise<string[]> {
    // Goes through the revisions, so both listings name the same issues and leave out the same
    // rows without an id.
    return (await this.listIssueRevisions(selection)).map(({ id }) => id);
  }

  /**
   * Reads the row, then confirms the workspace, then takes the token, all in one turn.
   */
  getIssue(id: string): Promise<TrackerIssue | null> {
    return this.inTurn(async (bd) => {
      const row = await this.read(id);
      if (!row) return null;
      await this.checkIdentity();
      // Taken after the row, so a commit from outside may fall between the two. If it touched this
      // issue, the fingerprint noted below is that of the older row, and the next update is
      // refused.
      const concurrencyToken = await bd.head(id);
      const issue = toIssue(row);
      this.revisionsRead.set(id, issue.revision);
      // Without a head the field is left out altogether, since the interface knows it as absent
      // and not as null.
      return { ...issue, ...(concurrencyToken !== null && { concurrencyToken }) };
    });
  }

  createIssue(_selection: TrackerSelection, draft: IssueDraft, clientKey: string): Promise<TrackerIssue> {
    return this.inTurn(async () => {
      // Checked before the write, because an issue filed in the wrong workspace could not be taken
      // back from here.
      await this.checkIdentity();
      return this.create(draft, clientKey);
    });
  }

  createSubIssue(parentId: string, draft: IssueDraft, clientKey: string): Promise<TrackerIssue> {
    return this.inTurn(async () => {
      await this.checkIdentity();
      // Makes a parent that is gone a plain 404 before anything is filed.
      if (!(await this.read(parentId))) throw missing(parentId);
      const created = await this.create(draft, clientKey, parentId);
      // The parent is set from the argument, so it is right whatever the answer to the create says
      // about it.
      return { ...created, parentExternalId: parentId };
    });
  }

  updateIssueState(id: string, stateId: string, concurrencyToken?: string): Promise<void> {
    return this.inTurn(async (bd) => {
      // The check and the commands share one turn, so no other work queued for this path comes
      // between them.
      const row = await this.readUnchanged(id, concurrencyToken);
      // `bd` answers with a plain line where somebody else has just done the same.
      for (const command of commands.moveTo(id, textOf(row.status), stateId)) await bd.say(command);
      // The issue no longer matches what was remembered. If the old fingerprint stayed, our own
      // write would look like somebody else's change and the next update would be refused.
      this.revisionsRead.delete(id);
    });
  }

  updateIssueContent(id: string, patch: IssueContentPatch, concurrencyToken?: string): Promise<TrackerIssue> {
    return this.inTurn(async (bd) => {
      const stored = await this.readUnchanged(id, concurrencyToken);
      const command = commands.updateContent(id, patch);
      // A patch that yields no command changes nothing, so the row just read is already the
      // answer.
      if (!command) return toIssue(stored);
      const [row] = await bd.rows(command);
      // Dropped before the answer is examined, because the write may have landed even when no row
      // comes back.
      this.revisionsRead.delete(id);
      if (!row) throw new TrackerApiError('beads', null, `bd update did not say what became of ${id}`);
      return toIssue(row);
    });
  }

  async archiveIssue(_id: string): Promise<void> {
    // Because the method is async, callers get a rejected promise and no exception at the call
    // itself.
    throw new TrackerApiError('beads', null, 'beads has no archive');
  }

  async findIssueByClientKey(_scope: ClientKeyScope, clientKey: string): Promise<TrackerIssue | null> {
    // Searches the whole workspace whatever the scope says. `list` also confirms the identity, so
    // an empty result comes from the workspace that was meant. Of several matches the first is
    // taken.
    const [row] = await this.list(commands.listFiledUnder(clientKey));
    return row ? toIssue(row) : null;
  }

  workspaceHead(linkedIssueId: string): Promise<string | null> {
    // The same head that `getIssue` gives out as its token.
    return this.inTurn((bd) => bd.head(linkedIssueId));
  }

  private inTurn<Result>(work: (bd: BeadsTool) => Promise<Result>): Promise<Result> {
    // Calls the imported function, not this method. The queue goes by path, so two adapters for
    // the same folder wait for each other.
    return inTurn(this.options.workspacePath, () => work(this.tool));
  }

  /** Nobody may act on what another workspace has said, so its identity is looked at afterwards. */
  private list(command: commands.BdCommand): Promise<BdRow[]> {
    return this.inTurn(async (bd) => {
      const rows = await bd.rows(command);
      await this.checkIdentity();
      // Rows without a text as id are dropped, because everything after this point finds issues by
      // their id.
      return rows.filter(({ id }) => textOf(id) !== '');
    });
  }

  /**
   * Asks the tool which workspace it finds and throws when one expected value differs. Callers
   * that need the prefix or the instance use the returned identity.
   */
  private async checkIdentity(): Promise<BeadsIdentity> {
    const found = await this.tool.identity();
    const { workspacePath, expectedInstanceId, expectedPrefix, expectedBeadsDir } = this.options;
    // `!= null` covers undefined as well, so a client that is not bound yet accepts whatever
    // workspace is there.
    const isOther = (expected: string | null | undefined, value: string) =>
      expected != null && expected !== value;
    if (
      isOther(expectedInstanceId, found.instanceId) ||
      isOther(expectedPrefix, found.prefix) ||
      isOther(expectedBeadsDir, found.directory)
    ) {
      const problem = `The beads workspace that was connected is gone from ${workspacePath}.`;
      throw new TrackerAuthError('beads', null, problem);
    }
    return found;
  }

  /** `bd` takes parts of ids as well, so the answer may be another issue. */
  private async read(id: string): Promise<BdRow | null> {
    try {
      return (await this.tool.rows(commands.show(id))).find((row) => row.id === id) ?? null;
    } catch (error) {
      // Only the plain statement that there is no such issue becomes null. A timeout or an
      // unreadable answer has to stay an error, or the issue would count as deleted.
      if (error instanceof TrackerApiError && error.status === 404) return null;
      throw error;
    }
  }

  /**
   * The token names the last commit of the whole workspace, and so goes stale with every change to any issue. What
   * counts is that this one is still as it was read.
   */
  private async readUnchanged(id: string, concurrencyToken: string | undefined): Promise<BdRow> {
    const row = await this.read(id);
    if (!row) throw missing(id);
    const known = this.revisionsRead.get(id);
    // With neither a token nor a remembered read, the write goes ahead unchecked. With a token but
    // nothing remembered, as after an update of ours or in a new adapter, `known` is undefined,
    // equals no fingerprint, and the write is refused until the issue is read again.
    const isRelyingOnRead = known !== undefined || concurrencyToken !== undefined;
    if (isRelyingOnRead && known !== beadsIssueFingerprint(row))
      throw new TrackerRevisionMismatchError('beads', id);
    return row;
  }

  private async create(draft: IssueDraft, clientKey: string, parentId?: string): Promise<TrackerIssue> {
    const data = await this.tool.data(commands.create(draft, clientKey, parentId));
    // The answer may be a list or a single record, and both are accepted.
    const created = Array.isArray(data) ? data[0] : data;
    if (!isRecord(created) || textOf(created.id) === '')
      throw new TrackerApiError('beads', null, 'bd create did not say what it has filed');
    // The key is the one just sent, so the result does not depend on the answer repeating the
    // metadata.
    const issue = { ...toIssue(created), recoveryClientKey: clientKey };
    // A draft without a state stays in the state in which `bd` filed it.
    const { stateId = issue.stateId } = draft;
    try {
      for (const command of commands.moveTo(issue.externalId, issue.stateId, stateId))
        await this.tool.say(command);
      // After a move the first answer still shows the old state, so the issue is read again. If it
      // cannot be found by then, that first answer has to do.
      return stateId === issue.stateId ? issue : toIssue((await this.read(issue.externalId)) ?? created);
    } catch {
      return issue; // it is filed, and its state can follow later
    }
  }
}

/**
 * Carries the status 404, by which callers tell a missing issue from a tool that failed.
 */
function missing(id: string): TrackerApiError {
  return new TrackerApiError('beads', 404, `there is no issue ${id}`);
}

function requireVersion(said: string): void {
  // Takes the first run of numbers joined by dots, so "bd version 1.2.2 (x)" gives "1.2.2". A lone
  // number is not enough.
  const version = /\d+(\.\d+)+/.exec(said)?.[0];
  if (version === undefined)
    throw new TrackerAuthError(
      'beads',
      null,
      `could not read a version out of \`bd version\` (${JSON.stringify(said.trim())}); beads ${MIN_BD_VERSION} or ` +
        'newer is required.',
    );
  if (!isAtLeastVersion(version, MIN_BD_VERSION))
    throw new TrackerAuthError(
      'beads',
      null,
      `beads ${version} is older than the minimum supported ${MIN_BD_VERSION} — several behaviours this adapter ` +
        'depends on differ in earlier releases. Upgrade `bd` and re-detect.',
    );
}

/**
 * Compares the first three parts as numbers, and the first difference decides. For 1.10 against
 * 1.2.2 the major parts are equal and 10 - 2 = 8, so it is new enough, although as text it would
 * sort lower.
 */
export function isAtLeastVersion(actual: string, minimum: string): boolean {
  const [has, needs] = [actual, minimum].map((version) => version.split('.').map(Number));
  for (const part of [0, 1, 2]) {
    const difference = (has?.[part] ?? 0) - (needs?.[part] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  // No part differs, and the minimum itself is good enough.
  return true;
}

function systemUserName(): string {
  try {
    return userInfo().username || 'unknown';
  } catch {
    return 'unknown'; // a user id without an entry on this computer
  }
}

/**
 * Reads each field defensively: a missing or mistyped text becomes empty or null. A row without a
 * priority reads as "2" and one without a type as "task", while priority 0 is kept because `??`
 * replaces only null and undefined.
 */
function toIssue(row: BdRow): TrackerIssue & { revision: string } {
  const { metadata, assignee, estimated_minutes: minutes, parent } = row;
  const id = textOf(row.id);
  const key = isRecord(metadata) ? textOf(metadata[commands.CLIENT_KEY_METADATA_FIELD]) : '';
  // There are no accounts, so the assignee's name serves as the id too.
  const person = textOf(assignee);
  return {
    externalId: id,
    identifier: id,
    title: textOf(row.title),
    description: textOf(row.description) || null,
    url: '',
    stateId: textOf(row.status),
    assignee: person ? { id: person, name: person, initials: deriveInitials(person) } : null,
    estimate: typeof minutes === 'number' ? minutes : null,
    parentExternalId: textOf(parent) || null,
    updatedAt: textOf(row.updated_at),
    archivedAt: null,
    priority: String(row.priority ?? 2),
    category: textOf(row.issue_type) || 'task',
    recoveryClientKey: key || null,
    revision: beadsIssueFingerprint(row),
  };
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Pulled issues keep the times of their origin, and the rest is told by `show` or by `list` alone. */
const NO_CONTENT = {
  ...{ created_at: undefined, updated_at: undefined, started_at: undefined, closed_at: undefined },
  ...{ parent: undefined, dependencies: undefined, dependents: undefined, comments: undefined },
  ...{ dependency_count: undefined, dependent_count: undefined, comment_count: undefined },
};

/** Tells whether an issue has changed where its time of change does not. */
export function beadsIssueFingerprint(row: BdRow): string {
  // The undefined values are laid over the row and blank out those fields. A new comment or
  // dependency therefore leaves the fingerprint as it was, while a new title changes it.
  const content = canonicalJsonStringify({ ...row, ...NO_CONTENT });
  // Keeps 32 hex digits, half of the SHA-256. Stored baselines hold such values, so another length
  // or another choice of fields would make unchanged issues look changed.
  return createHash('sha256').update(content).digest('hex').slice(0, 32);
}
