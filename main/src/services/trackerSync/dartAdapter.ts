/*
 * Lets the sync read and write Dart tasks through the common adapter interface. Listing takes two
 * steps: paged requests give short rows for each board in scope, and then every wanted row is
 * fetched as a whole task, because the description with its sync marker is missing from the rows.
 * The workspace configuration is fetched once per adapter and tells which board titles exist,
 * which is checked before a board is listed or filed on. Whole tasks are remembered by id until
 * this adapter writes or archives them. Wire tasks leave through one mapping that takes the marker
 * out of the description.
 */
import type {
  TrackerFieldOptions,
  TrackerGroupListing,
  TrackerIssueHead,
  TrackerSelection,
  TrackerState,
  TrackerStateGroup,
  TrackerWorkspaceIdentity,
} from '../../../../shared/types/trackerSync';
import type { HttpAnswer } from '../../utils/httpRequest';
import type {
  ClientKeyScope,
  IssueContentPatch,
  IssueDraft,
  TrackerAdapter,
  TrackerContainerListing,
  TrackerIssue,
  TrackerNarrow,
} from './adapterTypes';
import { type CursorKey, compareCursor } from './baseline';
import { PROVIDER_CAPABILITIES } from './capabilities';
import * as dart from './dartAnswers';
import { groupDartboards, resolveCreateBoard, resolveRecoveryBoards, resolveScopeBoards } from './dartScope';
import { TrackerApiError, TrackerAuthError, TrackerListingCutOffError } from './errors';
import { deriveInitials } from './initials';
import { splitSyncMarker, withSyncMarker } from './issueTexts';
import { assertOk, contentOf, PatientListing, sendToTracker, type TrackerHttpOptions } from './trackerHttp';

const APP_ORIGIN = 'https://app.dartai.com';
const PAGE_SIZE = 100;
/**
 * Together with the page size this caps one listing at 100,000 rows.
 */
const MAX_PAGES = 1_000;
const HYDRATION_CONCURRENCY = 6;
/** Otherwise finished tasks are missing, and an order that changes loses tasks between two pages. */
const WHOLE_LISTING = { no_defaults: 'true', in_trash: 'false', o: 'created_at' };

export interface DartAdapterOptions extends TrackerHttpOptions {
  apiKey: string;
  /** Where a stand-in for the service listens. */
  origin?: string;
}

/** Speaks to Dart's public REST service. What it lists and where it files follows from dartScope.ts. */
export class DartAdapter implements TrackerAdapter {
  readonly provider = 'dart';
  readonly capabilities = PROVIDER_CAPABILITIES.dart;
  /**
   * The promise is kept and not its result, so callers that arrive while the request is under way
   * share it. A board added later is seen by a new adapter only.
   */
  private config: Promise<dart.Configuration> | undefined;
  /**
   * Found tasks by id. A change made elsewhere does not reach an entry, so an adapter should not
   * outlive the pass it was made for.
   */
  private readonly tasks = new Map<string, dart.Task>();

  constructor(private readonly options: DartAdapterOptions) {}

  /** Nothing names the workspace, so the account stands for it. */
  async validateCredentials(): Promise<TrackerWorkspaceIdentity> {
    const { isLoggedIn, user } = contentOf('dart', await this.send('GET', '/me'), dart.me);
    // The request can succeed for a key that belongs to nobody, so the body decides. A missing
    // flag is refused like a false one.
    if (isLoggedIn !== true)
      throw new TrackerAuthError('dart', null, 'token did not resolve to a logged-in Dart user');
    const { id, email, name } = user ?? {};
    // Empty strings fall through as well. With only an email in the answer, the id, the name and
    // the label all become that email.
    const workspaceId = id || email;
    if (!workspaceId) throw new TrackerApiError('dart', null, '/me returned no user id or email to bind to');
    return {
      workspaceId,
      workspaceName: email || name || workspaceId,
      actorLabel: name || email || workspaceId,
    };
  }

  async listGroups(): Promise<TrackerGroupListing> {
    return groupDartboards((await this.getConfig()).dartboards);
  }

  async listContainers(): Promise<TrackerContainerListing> {
    const { dartboards } = await this.getConfig();
    return {
      containerLabel: 'Dartboard',
      containers: dartboards.map((title) => ({ id: title, name: title, key: null, openIssueCount: null })),
    };
  }

  async listNarrows(): Promise<TrackerNarrow[]> {
    return [{ id: 'all', kind: 'all', name: 'Whole dartboard · all tasks', issueCount: null }];
  }

  async listStates(): Promise<TrackerState[]> {
    const { statuses } = await this.getConfig();
    // The title doubles as the id, and updateIssueState sends it back as the status.
    return statuses.map((title) => ({ id: title, name: title, color: null, group: inferStateGroup(title) }));
  }

  async listFieldOptions(): Promise<TrackerFieldOptions> {
    // Both lists are undefined when the configuration lacks them or holds something unreadable.
    // The user then has no options to map.
    const { priorities = [], types = [] } = await this.getConfig();
    return { priorities, categories: types };
  }

  /** A board can have more tasks than Dart answers requests in a pass. */
  async listIssues(
    selection: TrackerSelection,
    sinceIso?: string,
    isSettled: (issue: CursorKey) => boolean = () => false,
  ): Promise<TrackerIssue[]> {
    const rows: dart.ConciseTask[] = [];
    // Throws before any board is listed when the source has no board left.
    for (const board of await this.boardsOf(selection))
      rows.push(...(await this.listChanged(board, sinceIso)));
    const keys = rows.map(({ id, updatedAt }) => ({ id, externalId: id, updatedAt }));
    // Each row that stays costs one more request, so settled ones are dropped first. The order by
    // last change matters when the reading breaks off: what was read up to there is then a gapless
    // beginning.
    const wanted = keys.filter((key) => !isSettled(key)).sort(compareCursor);
    // Handed to hydrate to be filled in place, so that the tasks read before a failure are still
    // at hand in the catch.
    const tasks: (dart.Task | null)[] = [];
    try {
      return (await this.hydrate(wanted, tasks)).map(mapIssue);
    } catch (error) {
      // undefined marks a row not read yet, null a task that is gone. Workers finish out of order:
      // if rows 0, 1 and 3 are read and row 2 failed, end is 2 and row 3 is given up, since
      // passing it on would hide the gap.
      const end = wanted.findIndex((_, index) => tasks[index] === undefined);
      const issues = tasks.slice(0, end).flatMap((task) => (task ? mapIssue(task) : []));
      // Without a single issue to hand over, or with an error of another kind, the caller gets the
      // plain failure.
      if (!(error instanceof TrackerApiError) || issues.length === 0) throw error;
      throw new TrackerListingCutOffError(error, issues);
    }
  }

  async listIssueIds(selection: TrackerSelection): Promise<string[]> {
    // The short rows suffice here, so a board of 130 tasks costs two requests and not 132.
    return (await this.listConcise(selection)).map(({ id }) => id);
  }

  async listIssueHeads(selection: TrackerSelection): Promise<TrackerIssueHead[]> {
    return (await this.listConcise(selection)).map((task) => ({
      externalId: task.id,
      identifier: task.id,
      title: task.title,
      assignee: mapAssignee(task),
      stateId: task.status ?? '',
    }));
  }

  async getIssue(externalId: string): Promise<TrackerIssue | null> {
    const task = await this.fetchTaskWire(externalId);
    return task && mapIssue(task);
  }

  async createSubIssue(parentId: string, draft: IssueDraft, clientKey: string): Promise<TrackerIssue> {
    // Read first for its board, and so that a missing parent fails here, before anything is
    // created.
    const parent = await this.fetchTaskWire(parentId);
    if (!parent) {
      const message = `parent task ${parentId} no longer exists — cannot mirror a sub-issue under it`;
      throw new TrackerApiError('dart', 404, message);
    }
    // Without a dartboard, Dart would file it on the default one of the key's owner.
    const { id, dartboard } = parent;
    return this.postTask({ parentId: id, ...(dartboard && { dartboard }) }, draft, clientKey);
  }

  async createIssue(
    selection: TrackerSelection,
    draft: IssueDraft,
    clientKey: string,
  ): Promise<TrackerIssue> {
    const { dartboards } = await this.getConfig();
    // Throws when the board is no longer listed, so nothing is posted to a title that does not
    // exist.
    return this.postTask({ dartboard: resolveCreateBoard(dartboards, selection) }, draft, clientKey);
  }

  async updateIssueState(externalId: string, stateId: string): Promise<void> {
    await this.putTask(externalId, { status: stateId });
  }

  async updateIssueContent(externalId: string, patch: IssueContentPatch): Promise<TrackerIssue> {
    const { title, description, priority, category } = patch;
    // What counts is whether a key is present: priority null clears the field, while a patch
    // without priority leaves it as it is.
    return this.putTask(externalId, {
      ...('title' in patch && { title }),
      ...('description' in patch && { description }),
      ...('priority' in patch && { priority }),
      ...('category' in patch && { type: category }),
    });
  }

  /** Into Dart's trash. */
  async archiveIssue(externalId: string): Promise<void> {
    const answer = await this.send('DELETE', pathOf(externalId));
    // Forgotten whatever the answer was, so that the next getIssue asks the service.
    this.tasks.delete(externalId);
    // A task that is already gone counts as archived, which makes a repeated call harmless.
    if (answer.status !== 404) assertOk('dart', answer);
  }

  /** Every create is marked, so null proves that none has landed: each task was read with its full description. */
  async findIssueByClientKey(scope: ClientKeyScope, clientKey: string): Promise<TrackerIssue | null> {
    const find = async (filter: Record<string, string>) => {
      // The key sits in the description, which listed rows lack, so every candidate is read whole.
      // Tasks read for a first, filtered search come from memory in the second.
      const tasks = await this.hydrate(await this.paginate(filter));
      return tasks.map(mapIssue).find(({ recoveryClientKey }) => recoveryClientKey === clientKey);
    };
    const { parentExternalId } = scope;
    if (parentExternalId !== null) {
      // A parent in the trash has no children in any listing. Filing the task again fails then, as it should.
      if (!(await this.fetchTaskWire(parentExternalId))) return null;
      return (await find({ parent_id: parentExternalId })) ?? null;
    }
    const { dartboards } = await this.getConfig();
    // A space can have several boards, and the create may have landed on any of them, so the
    // search goes on until one has the key.
    for (const dartboard of resolveRecoveryBoards(dartboards, scope)) {
      // The filter saves reading the whole dartboard when it hits. Its miss proves nothing.
      const found = (await find({ dartboard, description: clientKey })) ?? (await find({ dartboard }));
      if (found) return found;
    }
    return null;
  }

  private async boardsOf(selection: TrackerSelection): Promise<string[]> {
    return resolveScopeBoards((await this.getConfig()).dartboards, selection);
  }

  private async listConcise(selection: TrackerSelection): Promise<dart.ConciseTask[]> {
    const tasks: dart.ConciseTask[] = [];
    for (const dartboard of await this.boardsOf(selection))
      tasks.push(...(await this.paginate({ dartboard })));
    return tasks;
  }

  private async listChanged(dartboard: string, sinceIso?: string): Promise<dart.ConciseTask[]> {
    // No starting time means the whole board, as on a first read.
    if (sinceIso === undefined) return this.paginate({ dartboard });
    const since = Date.parse(sinceIso);
    // Checked here because toISOString would throw a RangeError without context on such a date.
    if (Number.isNaN(since)) throw new TrackerApiError('dart', null, `"${sinceIso}" is no time`);
    // A second early, as nobody says whether the service counts the moment itself.
    const updated_at_after = new Date(since - 1000).toISOString();
    const rows = await this.paginate({ dartboard, updated_at_after });
    // Takes back the extra second. For a start at 10:00:05 the request says 10:00:04, and a row of
    // 10:00:04.5 is dropped here while one of exactly 10:00:05 stays.
    return rows.filter(({ updatedAt }) => Date.parse(updatedAt) >= since);
  }

  /**
   * Whole tasks in place of listed ones, which lack the description. Those that are gone by now are left out. `tasks`
   * holds what was read so far, in the order of the rows.
   */
  private async hydrate(
    rows: readonly Pick<dart.ConciseTask, 'id'>[],
    tasks: (dart.Task | null)[] = [],
  ): Promise<dart.Task[]> {
    const listing = new PatientListing();
    let next = 0;
    const work = async () => {
      while (next < rows.length) {
        // Taken and advanced without an await in between, so no two workers get the same row. The
        // result is stored under the row's index, which keeps the order however the answers
        // arrive.
        const index = next++;
        try {
          tasks[index] = await listing.page(() => this.fetchTaskWire(rows[index]!.id));
        } catch (error) {
          // Requests already under way still finish and may fill their slots after the error has
          // been thrown.
          next = rows.length; // the others stop as well
          throw error;
        }
      }
    };
    // Never more workers than rows. With no rows there are none, and the result is empty at once.
    await Promise.all(Array.from({ length: Math.min(HYDRATION_CONCURRENCY, rows.length) }, work));
    return tasks.filter((task) => task !== null);
  }

  /** An absence is asked for anew each time, because it decides things. */
  private async fetchTaskWire(taskId: string): Promise<dart.Task | null> {
    const known = this.tasks.get(taskId);
    if (known) return known;
    const answer = await this.send('GET', pathOf(taskId));
    // Only a 404 means the task is gone. Other answers go on to contentOf, so that a passing
    // failure is not mistaken for a deletion.
    if (answer.status === 404) return null;
    const { item } = contentOf('dart', answer, dart.taskAnswer);
    this.tasks.set(taskId, item);
    return item;
  }

  private async postTask(
    placement: { dartboard?: string; parentId?: string },
    { title, description, stateId, priority, category }: IssueDraft,
    clientKey: string,
  ): Promise<TrackerIssue> {
    // The client key travels inside the description, where findIssueByClientKey finds it if the
    // answer to this request is lost. Fields the draft leaves undefined are not sent.
    const item = {
      ...{ ...placement, title, description: withSyncMarker(description, clientKey) },
      ...(stateId !== undefined && { status: stateId }),
      ...(priority !== undefined && { priority }),
      ...(category !== undefined && { type: category }),
    };
    return mapIssue(contentOf('dart', await this.send('POST', '/tasks', { item }), dart.taskAnswer).item);
  }

  private async putTask(id: string, changes: object): Promise<TrackerIssue> {
    const answer = await this.send('PUT', pathOf(id), { item: { id, ...changes } });
    // Dropped before the answer is examined, so a refused write is followed by a fresh read too.
    this.tasks.delete(id);
    return mapIssue(contentOf('dart', answer, dart.taskAnswer).item);
  }

  private getConfig(): Promise<dart.Configuration> {
    this.config ??= this.send('GET', '/config').then((answer) =>
      contentOf('dart', answer, dart.configuration),
    );
    // A failed request must not stay, or every later call would repeat its error. This handler
    // only resets the field; the promise returned below still rejects for the caller.
    this.config.catch(() => {
      this.config = undefined;
    });
    return this.config;
  }

  /** `count` decides when a listing ends: Dart gives pages that name no next one although there is more. */
  private async paginate(filter: Record<string, string>): Promise<dart.ConciseTask[]> {
    const listing = new PatientListing();
    const rows: dart.ConciseTask[] = [];
    for (let page = 0; page < MAX_PAGES; page++) {
      // The offset counts the rows received, not the pages, so a page shorter than asked for
      // leaves no hole. With 130 tasks it is 0 and then 100.
      const bounds = { limit: String(PAGE_SIZE), offset: String(rows.length) };
      const path = `/tasks/list?${new URLSearchParams({ ...WHOLE_LISTING, ...filter, ...bounds })}`;
      const { results, count, next } = await listing.page(async () =>
        contentOf('dart', await this.send('GET', path), dart.taskPage),
      );
      rows.push(...results);
      const isLast = typeof count === 'number' ? rows.length >= count : !next;
      // An empty page ends the listing even when count promises more, as the offset would no
      // longer move.
      if (results.length === 0 || isLast) return rows;
    }
    const message = `pagination exceeded ${MAX_PAGES} pages on /tasks/list — refusing to loop further`;
    // Fails instead of returning what it has, because callers would take the tasks left out for
    // missing ones.
    throw new TrackerApiError('dart', null, message);
  }

  private send(method: string, path: string, body?: object): Promise<HttpAnswer> {
    const { apiKey, origin = APP_ORIGIN } = this.options;
    const url = `${origin}/api/v0/public${path}`;
    const headers = { Authorization: `Bearer ${apiKey}`, 'Content-Type': 'application/json' };
    return sendToTracker('dart', { url, method, headers, body }, this.options);
  }
}

function pathOf(taskId: string): string {
  // Encoded so that a slash or question mark in an id cannot change the path.
  return `/tasks/${encodeURIComponent(taskId)}`;
}

function mapIssue(task: dart.Task): TrackerIssue {
  // The marker is split off here, so the sync compares and shows the text without it.
  const { description, clientKey } = splitSyncMarker(task.description ?? null);
  return {
    externalId: task.id,
    identifier: task.id,
    title: task.title,
    description,
    url: task.htmlUrl || `${APP_ORIGIN}/t/${task.id}`,
    stateId: task.status ?? '',
    assignee: mapAssignee(task),
    estimate: mapEstimate(task.size),
    parentExternalId: task.parentId ?? null,
    updatedAt: task.updatedAt,
    archivedAt: null,
    priority: task.priority ?? null,
    category: task.type ?? null,
    recoveryClientKey: clientKey,
  };
}

function mapAssignee({ assignee, assignees }: dart.ConciseTask): TrackerIssue['assignee'] {
  // The name is the id as well, since the answer carries nothing else to tell people apart.
  const name = assignee || assignees?.[0];
  return name ? { id: name, name, initials: deriveInitials(name) } : null;
}

/** Points, or the size of a shirt, which is no number. */
export function mapEstimate(size: unknown): number | null {
  // Blank strings stay strings and end as null, where Number would make them 0. " 5 " gives 5, and
  // "M" gives NaN, which the next line turns into null.
  const points = typeof size === 'string' && size.trim() ? Number(size) : size;
  return typeof points === 'number' && Number.isFinite(points) ? points : null;
}

/** Dart says nothing of a status but its title. The first group with one of these words in the title has it. */
const GROUP_WORDS: readonly (readonly [TrackerStateGroup, readonly string[]])[] = [
  ['unstarted', ['not started', 'unstarted', 'incomplete', 'unfinished', 'unresolved']],
  ['triage', ['triage']],
  ['cancelled', ['cancel', "won't", 'wont', 'reject', 'abandon', 'duplicate', 'obsolete']],
  ['completed', ['done', 'complete', 'finished', 'shipped', 'closed', 'resolved']],
  ['started', ['progress', 'doing', 'started', 'active', 'review', 'blocked', 'testing']],
  ['unstarted', ['to-do', 'to do', 'todo', 'ready', 'open', 'new', 'up next', 'planned']],
];

export function inferStateGroup(title: string): TrackerStateGroup {
  const lowerCase = title.toLowerCase();
  // Words match anywhere in the title, so the order of the groups matters: "Incomplete" contains
  // "complete" and is unstarted because that group is tried earlier.
  const found = GROUP_WORDS.find(([, words]) => words.some((word) => lowerCase.includes(word)));
  return found?.[0] ?? 'backlog';
}
