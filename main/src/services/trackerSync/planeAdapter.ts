/*
 * Turns the tracker operations of the sync into REST calls on one Plane workspace, and the answers
 * into the common issue shape. Every request goes through one sender that adds the key, and work
 * item requests first pass a layer that finds out which path the server knows. Listings are read
 * page by page, narrowed to a cycle or module on this side, and then mapped. Each adapter
 * remembers project identifiers, the ids of its last listings and the path found, so an instance
 * should live as long as a pass that wants to profit from them.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { z } from 'zod';
import {
  TRACKER_STATE_GROUPS,
  type TrackerFieldOptions,
  type TrackerGroupListing,
  type TrackerSelection,
  type TrackerState,
  type TrackerStateGroup,
  type TrackerWorkspaceIdentity,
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
import { PROVIDER_CAPABILITIES } from './capabilities';
import { TrackerApiError } from './errors';
import { deriveInitials } from './initials';
import { splitSyncMarker, withSyncMarker } from './issueTexts';
import * as plane from './planeAnswers';
import { fromDescriptionHtml, toDescriptionHtml } from './planeDescription';
import {
  assertOk,
  contentOf,
  isOk,
  PatientListing,
  sendToTracker,
  type TrackerHttpOptions,
} from './trackerHttp';

/**
 * The cloud service answers its API and shows its pages on different hosts, which matters when an
 * issue's link is built.
 */
const DEFAULT_BASE_URL = 'https://api.plane.so';
const CLOUD_APP_ORIGIN = 'https://app.plane.so';

export interface PlaneAdapterOptions extends TrackerHttpOptions {
  apiKey: string;
  /** The part of the workspace's address that names it. */
  workspaceSlug: string;
  /** The user's own server. */
  baseUrl?: string;
  /** What the connection reads. Sub-issues join it, or nobody would hear of their changes. */
  source?: TrackerSelection;
}

/** Speaks to Plane's public REST service. An issue's id is "<project>/<work item>". */
export class PlaneAdapter implements TrackerAdapter {
  readonly provider = 'plane';
  readonly capabilities = PROVIDER_CAPABILITIES.plane;
  private readonly baseUrl: string;
  private readonly projectsPath: string;
  /**
   * Filled on first use and kept for the adapter's lifetime, so an identifier changed in Plane
   * shows up only through a new adapter.
   */
  private readonly projectIdentifierCache = new Map<string, string>();
  /** Older servers know work items only as "issues". */
  private workItemsSegment = 'work-items';
  /** By selection. A pass reads its source whole, and then asks for the ids in it. */
  private readonly listedIds = new Map<string, string[]>();

  constructor(private readonly options: PlaneAdapterOptions) {
    // Every trailing slash goes, because the paths appended later begin with one. It also lets a
    // default address typed with a slash still compare equal to the constant in buildIssueUrl.
    this.baseUrl = (options.baseUrl ?? DEFAULT_BASE_URL).replace(/\/+$/, '');
    this.projectsPath = `/workspaces/${encodeURIComponent(options.workspaceSlug)}/projects/`;
  }

  async validateCredentials(): Promise<TrackerWorkspaceIdentity> {
    const { workspaceSlug } = this.options;
    // This request does not mention the workspace, so a refused key fails here, before the slug is
    // tried. A 404 from the next request can then be blamed on the slug.
    const user = contentOf('plane', await this.send('GET', '/users/me/'), plane.person);
    const probe = await this.send('GET', this.projectsPath);
    if (probe.status === 404) {
      const message = `workspace not found — check the workspace slug "${workspaceSlug}"`;
      throw new TrackerApiError('plane', 404, message);
    }
    assertOk('plane', probe);
    const actorLabel = deriveActorLabel(user);
    // The slug serves as both id and name, as no workspace record is read.
    return { workspaceId: workspaceSlug, workspaceName: workspaceSlug, actorLabel };
  }

  async listGroups(): Promise<TrackerGroupListing> {
    const projects = await this.paginateAll(this.projectsPath, plane.project);
    const groups = projects.map(({ id, name, identifier }) => ({
      ...{ id, name, key: identifier ?? null, sourceLabel: `${name} · whole project` },
      selection: { containerId: id, narrowId: 'all', narrowKind: 'all' } as const,
      stateScopeKey: id,
    }));
    return { sections: [{ label: 'Projects', groups }] };
  }

  async listContainers(): Promise<TrackerContainerListing> {
    const projects = await this.paginateAll(this.projectsPath, plane.project);
    return {
      containerLabel: 'Project',
      containers: projects.map(({ id, name, identifier }) => ({
        ...{ id, name, key: identifier ?? null, openIssueCount: null },
      })),
    };
  }

  async listNarrows(projectId: string): Promise<TrackerNarrow[]> {
    const project = this.projectPath(projectId);
    // Both listings must succeed. If either fails, the whole call rejects rather than offering
    // half of the choices.
    const [cycles, modules] = await Promise.all([
      this.paginateAll(`${project}cycles/`, plane.part),
      this.paginateAll(`${project}modules/`, plane.part),
    ]);
    return [
      { id: 'all', kind: 'all', name: 'Whole project · all work items', issueCount: null },
      ...cycles.map(({ id, name }) => ({ id, kind: 'cycle' as const, name, issueCount: null })),
      ...modules.map(({ id, name }) => ({ id, kind: 'module' as const, name, issueCount: null })),
    ];
  }

  async listStates({ containerId }: TrackerSelection): Promise<TrackerState[]> {
    const states = await this.paginateAll(`${this.projectPath(containerId)}states/`, plane.state);
    return states.map(({ id, name, color, group }) => ({
      ...{ id, name, color: color ?? null, group: normalizeStateGroup(group) },
    }));
  }

  async listFieldOptions(): Promise<TrackerFieldOptions> {
    return { priorities: ['urgent', 'high', 'medium', 'low', 'none'], categories: null };
  }

  /** The service cannot be asked for changes alone, so every listing is a whole one. */
  async listIssues(selection: TrackerSelection, sinceIso?: string): Promise<TrackerIssue[]> {
    const { containerId: projectId } = selection;
    const all = await this.paginateAllWorkItems(projectId, plane.workItem, { expand: 'assignees' });
    const items = await this.filterByNarrow(selection, all);
    // Stored before the time filter, because listIssueIds must report unchanged issues too. If 250
    // issues are listed and none has changed, this call returns an empty list but 250 ids are
    // kept.
    this.listedIds.set(
      keyOf(selection),
      items.map(({ id }) => composeId(projectId, id)),
    );
    if (sinceIso === undefined) return this.mapAll(projectId, items);
    // An unreadable time parses to NaN, and no comparison with NaN holds, so the result is then
    // empty rather than everything.
    const since = Date.parse(sinceIso);
    return this.mapAll(
      projectId,
      items.filter(({ updated_at }) => Date.parse(updated_at) >= since),
    );
  }

  async listIssueIds(selection: TrackerSelection): Promise<string[]> {
    // A remembered listing is returned without a request, until another listIssues replaces it or
    // a create clears the map. An empty array is truthy, so a source found to be empty is not read
    // again either.
    const listed = this.listedIds.get(keyOf(selection));
    if (listed) return listed;
    const { containerId: projectId } = selection;
    // Only the ids are requested, and the result is not stored, so without an earlier listIssues
    // each call reads the pages anew.
    const all = await this.paginateAllWorkItems(projectId, plane.reference, { fields: 'id' });
    return (await this.filterByNarrow(selection, all)).map(({ id }) => composeId(projectId, id));
  }

  async getIssue(externalId: string): Promise<TrackerIssue | null> {
    const [projectId, workItemId] = splitExternalId(externalId);
    const answer = await this.sendWorkItem(
      'GET',
      projectId,
      `${encodeURIComponent(workItemId)}/?expand=assignees`,
    );
    // A 404 means the issue is gone or out of sight and yields null. Other failures are left to
    // mapAnswer, so that an outage is not mistaken for a deletion.
    return answer.status === 404 ? null : this.mapAnswer(projectId, answer);
  }

  async createSubIssue(parentId: string, draft: IssueDraft, clientKey: string): Promise<TrackerIssue> {
    const [projectId, parent] = splitExternalId(parentId);
    const created = await this.postWorkItem(projectId, draft, clientKey, parent);
    const { source } = this.options;
    // The parent may belong to a project other than the source's, and then the child is left where
    // it was filed.
    if (source?.containerId === projectId) await this.place(created, source);
    return created;
  }

  async createIssue(
    selection: TrackerSelection,
    draft: IssueDraft,
    clientKey: string,
  ): Promise<TrackerIssue> {
    const created = await this.postWorkItem(selection.containerId, draft, clientKey);
    await this.place(created, selection);
    return created;
  }

  async updateIssueState(externalId: string, stateId: string): Promise<void> {
    await this.patchWorkItem(externalId, { state: stateId });
  }

  async updateIssueContent(externalId: string, patch: IssueContentPatch): Promise<TrackerIssue> {
    // Only fields present in the patch are sent, so the rest stay untouched on the server. A null
    // description counts as present and is converted, while undefined is left out. A null priority
    // is sent as "none", the value Plane lists for it.
    return this.patchWorkItem(externalId, {
      ...('title' in patch && { name: patch.title }),
      ...(patch.description !== undefined && { description_html: toDescriptionHtml(patch.description) }),
      ...('priority' in patch && { priority: patch.priority ?? 'none' }),
    });
  }

  async archiveIssue(): Promise<void> {
    throw new TrackerApiError(
      'plane',
      null,
      "Plane archive is unsupported: no verified archive endpoint exists in the public v1 API (Phase 0 probe P1 could not run — the stored token was invalid). The caller must gate on capabilities.archive === 'none' before ever calling this.",
    );
  }

  /** Every create is marked, so a whole project without the key proves that none has landed. */
  async findIssueByClientKey(
    { containerId, parentExternalId }: ClientKeyScope,
    clientKey: string,
  ): Promise<TrackerIssue | null> {
    // A sub-issue lives in its parent's project, so the parent's id decides where to look and the
    // container counts only for a top-level issue.
    const projectId = parentExternalId === null ? containerId : splitExternalId(parentExternalId)[0];
    if (projectId === null) throw new TrackerApiError('plane', null, 'no project to look for the issue in');
    const items = await this.paginateAllWorkItems(projectId, plane.workItem, { expand: 'assignees' });
    // A cheap text search picks the candidates, which spares converting every description in the
    // project. It may let through an issue that merely mentions the key, so the mapped issues are
    // compared by their exact recovery key below.
    const marked = items.filter(({ description_html, description_stripped }) =>
      `${description_html} ${description_stripped}`.includes(clientKey),
    );
    const issues = await this.mapAll(projectId, marked);
    return issues.find(({ recoveryClientKey }) => recoveryClientKey === clientKey) ?? null;
  }

  private projectPath(projectId: string): string {
    return `${this.projectsPath}${encodeURIComponent(projectId)}/`;
  }

  private async postWorkItem(
    projectId: string,
    { title, description, stateId, priority }: IssueDraft,
    clientKey: string,
    parent?: string,
  ): Promise<TrackerIssue> {
    // Cleared before the request, so the remembered ids are dropped even when the create fails
    // midway and nobody can tell whether it landed.
    this.listedIds.clear();
    await this.getProjectIdentifier(projectId); // after the create, its failure would look like one of the create
    const answer = await this.sendWorkItem('POST', projectId, '', {
      name: title,
      description_html: toDescriptionHtml(withSyncMarker(description, clientKey)),
      ...(parent !== undefined && { parent }),
      ...(stateId !== undefined && { state: stateId }),
      ...(priority !== undefined && { priority }),
    });
    return this.mapAnswer(projectId, answer);
  }

  /** Into the cycle or module that the connection lists, or nobody would hear of its changes. */
  private async place({ externalId }: TrackerIssue, selection: TrackerSelection): Promise<void> {
    const members = this.membersPath(selection);
    if (members === null) return;
    const [, workItemId] = splitExternalId(externalId);
    try {
      // The status of the answer is not examined, and the catch covers a request that throws.
      // Either way the caller still gets the created issue.
      await this.send('POST', members, { issues: [workItemId] });
    } catch {
      // it is filed, and a second create would not place it any better
    }
  }

  private async patchWorkItem(externalId: string, changes: object): Promise<TrackerIssue> {
    const [projectId, workItemId] = splitExternalId(externalId);
    const path = `${encodeURIComponent(workItemId)}/`;
    return this.mapAnswer(projectId, await this.sendWorkItem('PATCH', projectId, path, changes));
  }

  /** Null for a whole project. */
  private membersPath({ containerId, narrowKind, narrowId }: TrackerSelection): string | null {
    if (narrowKind !== 'cycle' && narrowKind !== 'module') return null;
    const part = encodeURIComponent(narrowId);
    // The kind doubles as a path word: a cycle with id "c1" ends in "cycles/c1/cycle-issues/", a
    // module in "modules/…/module-issues/".
    return `${this.projectPath(containerId)}${narrowKind}s/${part}/${narrowKind}-issues/`;
  }

  private async filterByNarrow<Item extends { id: string }>(
    selection: TrackerSelection,
    items: Item[],
  ): Promise<Item[]> {
    const path = this.membersPath(selection);
    if (path === null) return items;
    const members = await this.paginateAll(path, plane.member);
    // Some servers answer with the work items themselves and others with link rows, whose own id
    // is not the work item's. The issue field therefore wins where it is present.
    const ids = new Set(members.map(({ id, issue }) => issue ?? id));
    // Filtering the project's listing keeps its order and full rows, and drops members that the
    // listing does not contain.
    return items.filter(({ id }) => ids.has(id));
  }

  private async getProjectIdentifier(projectId: string): Promise<string> {
    const known = this.projectIdentifierCache.get(projectId);
    if (known !== undefined) return known;
    const project = contentOf('plane', await this.send('GET', this.projectPath(projectId)), plane.project);
    // A project without an identifier lends its name, so issue labels are still readable.
    const identifier = project.identifier ?? project.name;
    this.projectIdentifierCache.set(projectId, identifier);
    return identifier;
  }

  private async mapAnswer(projectId: string, answer: HttpAnswer): Promise<TrackerIssue> {
    const item = contentOf('plane', answer, plane.workItem);
    return this.mapIssue(projectId, await this.getProjectIdentifier(projectId), item);
  }

  private async mapAll(projectId: string, items: plane.WorkItem[]): Promise<TrackerIssue[]> {
    const issues: TrackerIssue[] = [];
    // Returning here saves the request for the project identifier when nothing has changed.
    if (items.length === 0) return issues;
    const identifier = await this.getProjectIdentifier(projectId);
    for (const item of items) {
      issues.push(this.mapIssue(projectId, identifier, item));
      await nextTurn(); // a formatted text takes a millisecond, and there may be thousands
    }
    return issues;
  }

  /**
   * Maps without any request, so the caller must supply the identifier. With "FER" and sequence
   * number 1 the issue is labelled "FER-1". A missing state becomes an empty string, and an
   * estimate given as a string becomes null, because it may be an id and not a number of points.
   */
  private mapIssue(projectId: string, identifier: string, item: plane.WorkItem): TrackerIssue {
    // The key is taken off the text here, so the description shown to the user is free of the
    // marker.
    const { description, clientKey } = splitSyncMarker(textOf(item));
    return {
      externalId: composeId(projectId, item.id),
      identifier: `${identifier}-${item.sequence_id}`,
      title: item.name,
      description,
      url: this.buildIssueUrl(projectId, item.id),
      stateId: item.state ?? '',
      assignee: mapAssignee(item.assignees),
      estimate: typeof item.estimate_point === 'number' ? item.estimate_point : null,
      parentExternalId: item.parent ? composeId(projectId, item.parent) : null,
      updatedAt: item.updated_at,
      archivedAt: item.archived_at ?? null,
      priority: item.priority ?? null,
      category: null,
      recoveryClientKey: clientKey,
    };
  }

  private buildIssueUrl(projectId: string, workItemId: string): string {
    const origin = this.baseUrl === DEFAULT_BASE_URL ? CLOUD_APP_ORIGIN : this.baseUrl;
    return `${origin}/${this.options.workspaceSlug}/projects/${projectId}/issues/${workItemId}`;
  }

  /**
   * For lists other than work items, whose paths do not depend on the age of the server.
   */
  private paginateAll<Row>(path: string, row: z.ZodType<Row>): Promise<Row[]> {
    return readPages(row, {}, (query) => this.send('GET', `${path}${query}`));
  }

  private paginateAllWorkItems<Row>(
    projectId: string,
    row: z.ZodType<Row>,
    extraParams: Record<string, string>,
  ): Promise<Row[]> {
    return readPages(row, extraParams, (query) => this.sendWorkItem('GET', projectId, query));
  }

  /**
   * Tries the current segment and, on a 404, the older one. A 404 is ambiguous, since the path or
   * the item may be unknown. If both give 404, the first answer is returned and nothing is
   * remembered, so a missing issue costs two requests until the older path has been confirmed.
   */
  private async sendWorkItem(
    method: string,
    projectId: string,
    rest: string,
    body?: object,
  ): Promise<HttpAnswer> {
    const send = (segment: string) =>
      this.send(method, `${this.projectPath(projectId)}${segment}/${rest}`, body);
    const answer = await send(this.workItemsSegment);
    if (answer.status !== 404 || this.workItemsSegment === 'issues') return answer;
    const older = await send('issues');
    // Once set, the segment stays for this adapter, and later requests skip the first attempt.
    if (older.status === 404) return answer;
    // Any other refusal says nothing about the path. Taken for a sign, it would make every later read a 404.
    if (isOk(older)) this.workItemsSegment = 'issues';
    return older;
  }

  private send(method: string, path: string, body?: object): Promise<HttpAnswer> {
    const url = `${this.baseUrl}/api/v1${path}`;
    const headers = { 'X-API-Key': this.options.apiKey, 'Content-Type': 'application/json' };
    return sendToTracker('plane', { url, method, headers, body }, this.options);
  }
}

async function readPages<Row>(
  row: z.ZodType<Row>,
  extraParams: Record<string, string>,
  get: (query: string) => Promise<HttpAnswer>,
): Promise<Row[]> {
  const schema = plane.pageOf(row);
  const listing = new PatientListing();
  const rows: Row[] = [];
  for (let cursor: string | null = null; ; ) {
    // The first request carries no cursor. The extra parameters stay the same on every page, so
    // all rows have the same shape.
    const params = { per_page: '100', ...extraParams, ...(cursor !== null && { cursor }) };
    const query = `?${new URLSearchParams(params)}`;
    // Request and parsing run together inside the callback, so a malformed page fails within the
    // listing's reach just as a refused request does.
    const page: z.infer<typeof schema> = await listing.page(async () =>
      contentOf('plane', await get(query), schema),
    );
    rows.push(...page.results);
    cursor = page.next_cursor ?? null;
    // Either sign ends the reading. Going on with a null cursor would fetch the first page again,
    // without end. For 250 rows the pages hold 100, 100 and 50.
    if (!page.next_page_results || cursor === null) return rows;
  }
}

function keyOf({ containerId, narrowKind, narrowId }: TrackerSelection): string {
  // Encoding an array keeps the three parts apart whatever characters they contain, which plain
  // joining would not.
  return JSON.stringify([containerId, narrowKind, narrowId]);
}

function composeId(projectId: string, workItemId: string): string {
  return `${projectId}/${workItemId}`;
}

export function splitExternalId(externalId: string): [projectId: string, workItemId: string] {
  // Splits at the first slash, and both sides must be non-empty. "p/w" gives "p" and "w", while
  // "no-slash", "/w" and "p/" are refused before any request is sent.
  const [, projectId, workItemId] = /^([^/]+)\/(.*[^/])$/s.exec(externalId) ?? [];
  if (projectId === undefined || workItemId === undefined)
    throw new Error(`[plane] malformed composite externalId: "${externalId}"`);
  return [projectId, workItemId];
}

function normalizeStateGroup(group: string | null | undefined): TrackerStateGroup {
  // A group that is absent or unknown here counts as backlog, so a new kind of state in Plane does
  // not break the listing.
  return TRACKER_STATE_GROUPS.find((known) => known === group) ?? 'backlog';
}

export function deriveActorLabel({
  display_name,
  first_name,
  last_name,
  email,
}: Partial<plane.Person>): string {
  // Blank names are dropped before joining, so " Ada " with an empty last name gives "Ada" without
  // a stray space.
  const fullName = [first_name, last_name].map((name) => name?.trim()).filter(Boolean);
  // The || operator also passes over empty strings, which ?? would accept as a label.
  return display_name?.trim() || fullName.join(' ') || email?.trim() || 'Plane user';
}

function mapAssignee(assignees: plane.WorkItem['assignees']): TrackerIssue['assignee'] {
  // Only the first assignee is kept, as the common shape has room for one. A missing or empty list
  // gives null.
  const [first] = assignees ?? [];
  if (first === undefined) return null;
  // A bare id stands in for the name when the server did not expand the record.
  const [id, name] = typeof first === 'string' ? [first, first] : [first.id, deriveActorLabel(first)];
  return { id, name, initials: deriveInitials(name) };
}

/** The plain text has lost its paragraphs, so it only serves where there is nothing else. */
function textOf({ description_html, description_stripped, description }: plane.WorkItem): string | null {
  // An empty HTML text falls through as well. A description that is not a string is in the
  // editor's own format and yields null.
  if (description_html) return fromDescriptionHtml(description_html);
  return description_stripped ?? (typeof description === 'string' ? description : null);
}
