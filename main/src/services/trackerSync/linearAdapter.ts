/*
 * Turns the tracker operations into GraphQL requests to Linear and maps the answers to the shapes
 * shared by the trackers. Requests go out through `execute`, which collects data, reported errors
 * and status; `read` then throws the fitting error or returns data that matches a schema.
 * `request` joins the two, while methods for which a missing issue is a result of its own look at
 * the answer between them. Listings repeat `request` page by page, and a create may be followed by
 * an update that places the issue. An adapter keeps nothing between calls but its options.
 */
import type { z } from 'zod';
import type {
  TrackerFieldOptions,
  TrackerGroup,
  TrackerGroupListing,
  TrackerSelection,
  TrackerState,
  TrackerStateGroup,
  TrackerWorkspaceIdentity,
} from '../../../../shared/types/trackerSync';
import { isRecord } from '../../../../shared/utils/isRecord';
import type {
  IssueContentPatch,
  IssueDraft,
  TrackerAdapter,
  TrackerContainerListing,
  TrackerIssue,
  TrackerNarrow,
} from './adapterTypes';
import { PROVIDER_CAPABILITIES } from './capabilities';
import { TrackerApiError, TrackerAuthError } from './errors';
import { deriveInitials } from './initials';
import * as linear from './linearDocuments';
import { checked, isOk, jsonIn, PatientListing, sendToTracker, type TrackerHttpOptions } from './trackerHttp';

const ORIGIN = 'https://api.linear.app';

export interface LinearAdapterOptions extends TrackerHttpOptions {
  /**
   * Sent as the whole Authorization header, with no scheme put in front.
   */
  apiKey: string;
  /** Where a stand-in for the service listens. */
  origin?: string;
}

/**
 * One reported error after `toLinearError`: both fields are strings, and the type has spaces where
 * the answer had underscores.
 */
interface LinearError {
  message: string;
  type: string;
}

/**
 * An answer not yet judged. `data` is null when the body holds none, and `errors` is empty when
 * none were reported.
 */
interface LinearAnswer {
  data: unknown;
  errors: LinearError[];
  status: number;
  retryAfterMs?: number;
}

type Variables = Record<string, unknown>;

/** Speaks to Linear's public GraphQL service. An issue's id is the key that we file it under. */
export class LinearAdapter implements TrackerAdapter {
  readonly provider = 'linear';
  readonly capabilities = PROVIDER_CAPABILITIES.linear;

  constructor(private readonly options: LinearAdapterOptions) {}

  /**
   * A refused key shows as the `TrackerAuthError` that `read` throws. An empty display name falls
   * back to the plain name.
   */
  async validateCredentials(): Promise<TrackerWorkspaceIdentity> {
    const { viewer, organization } = await this.request(linear.IDENTITY_QUERY, {}, linear.identityAnswer);
    return {
      workspaceId: organization.id,
      workspaceName: organization.name,
      actorLabel: viewer.displayName || viewer.name,
    };
  }

  async listGroups(): Promise<TrackerGroupListing> {
    // Both listings run side by side, and if one fails the whole call fails.
    const [teams, projects] = await Promise.all([this.listTeams(), this.listProjects()]);
    // A team called Ferry gets the label `Ferry · whole team`. States belong to the team, so a
    // project's group has the team's id as its state scope, just as the group of the team itself.
    const group = (
      id: string,
      name: string,
      key: string | null,
      selection: TrackerSelection,
    ): TrackerGroup => ({
      id,
      name,
      key,
      sourceLabel: `${name} · whole ${selection.narrowKind === 'all' ? 'team' : 'project'}`,
      selection,
      stateScopeKey: selection.containerId,
    });
    return {
      sections: [
        {
          label: 'Teams',
          groups: teams.map(({ id, name, key }) =>
            group(id, name, key, { containerId: id, narrowId: 'all', narrowKind: 'all' }),
          ),
        },
        {
          label: 'Projects',
          // Issues belong to one team each, so a project of two teams is two sources.
          groups: projects.flatMap(({ id, name, teams: { nodes } }) =>
            nodes.map((team) => {
              // A project Booking in the teams North and South becomes `Booking (North)` and
              // `Booking (South)`; with a single team it stays `Booking`. A project without teams
              // yields no group.
              const ownName = nodes.length > 1 ? `${name} (${team.name})` : name;
              const selection = { containerId: team.id, narrowId: id, narrowKind: 'project' } as const;
              // The project id alone would occur once per team, so the team id goes in front to
              // keep the group ids distinct.
              return group(`${team.id}:${id}`, ownName, null, selection);
            }),
          ),
        },
      ],
    };
  }

  async listContainers(): Promise<TrackerContainerListing> {
    const teams = await this.listTeams();
    return {
      containerLabel: 'Team',
      containers: teams.map(({ id, name, key }) => ({ id, name, key, openIssueCount: null })),
    };
  }

  async listNarrows(teamId: string): Promise<TrackerNarrow[]> {
    // Stands in for the page of a team that the answer gives as null: no nodes and no further
    // page, so `paginate` stops at once and only the whole-team entry is left.
    const none = { nodes: [], pageInfo: { hasNextPage: false } };
    const [projects, cycles] = await Promise.all([
      this.paginate(linear.LIST_TEAM_PROJECTS_QUERY, { teamId }, linear.teamProjectsAnswer, (answer) =>
        answer.team ? answer.team.projects : none,
      ),
      this.paginate(linear.LIST_TEAM_CYCLES_QUERY, { teamId }, linear.teamCyclesAnswer, (answer) =>
        answer.team ? answer.team.cycles : none,
      ),
    ]);
    // Id and kind come back later as `narrowId` and `narrowKind` of a selection, where
    // `buildIssueFilter` picks its condition by the kind.
    const narrow = (id: string, kind: TrackerNarrow['kind'], name: string) => ({
      id,
      kind,
      name,
      issueCount: null,
    });
    return [
      narrow('all', 'all', 'Whole team · all open issues'),
      ...projects.map(({ id, name }) => narrow(id, 'project', name)),
      ...cycles.map(({ id, number, name }) =>
        narrow(id, 'cycle', name ? `Cycle ${number} · ${name}` : `Cycle ${number}`),
      ),
    ];
  }

  /**
   * A team that can't be seen gives an empty list here, not an error as in the issue listings. A
   * state type missing from the table counts as backlog.
   */
  async listStates({ containerId: teamId }: TrackerSelection): Promise<TrackerState[]> {
    const answer = await this.request(linear.LIST_TEAM_STATES_QUERY, { teamId }, linear.teamStatesAnswer);
    return (answer.team?.states.nodes ?? []).map(({ id, name, color, type }) => ({
      id,
      name,
      color,
      group: STATE_TYPE_TO_GROUP[type] ?? 'backlog',
    }));
  }

  async listFieldOptions(): Promise<TrackerFieldOptions> {
    // The same tokens that `priorityInput` accepts and `mapIssueNode` produces. They are fixed, so
    // no request is sent.
    return { priorities: ['0', '1', '2', '3', '4'], categories: null };
  }

  /**
   * The time limit is inclusive: an issue updated exactly at `sinceIso` is listed again. Without
   * it the whole selection is read.
   */
  async listIssues(selection: TrackerSelection, sinceIso?: string): Promise<TrackerIssue[]> {
    const variables = { teamId: selection.containerId, filter: buildIssueFilter(selection, sinceIso) };
    const nodes = await this.paginate(linear.LIST_ISSUES_QUERY, variables, linear.issuesAnswer, issuesOfTeam);
    return nodes.map(mapIssueNode);
  }

  /**
   * Uses the same filter as `listIssues` but never a time limit, so the ids cover the whole
   * selection, including issues that haven't changed.
   */
  async listIssueIds(selection: TrackerSelection): Promise<string[]> {
    const variables = { teamId: selection.containerId, filter: buildIssueFilter(selection) };
    const answer = linear.issueIdsAnswer;
    const nodes = await this.paginate(linear.LIST_ISSUE_IDS_QUERY, variables, answer, issuesOfTeam);
    return nodes.map(({ id }) => id);
  }

  async getIssue(id: string): Promise<TrackerIssue | null> {
    const answer = await this.execute(linear.GET_ISSUE_QUERY, { id });
    // Has to come before `read`, which throws on any reported error. Null thus means that the
    // issue doesn't exist, while a refused key or a failed request still throws.
    if (isEntityNotFoundError(answer)) return null;
    const { issue } = read(answer, linear.issueAnswer);
    return issue ? mapIssueNode(issue) : null;
  }

  /**
   * Takes two or three requests: one for the parent's team and cycle, one for the create, which
   * needs that team, and one more if the parent is in a cycle.
   */
  async createSubIssue(parentId: string, draft: IssueDraft, clientKey: string): Promise<TrackerIssue> {
    const answer = await this.execute(linear.GET_ISSUE_TEAM_QUERY, { id: parentId });
    const parent = isEntityNotFoundError(answer) ? null : read(answer, linear.issueTeamAnswer).issue;
    if (!parent) throw new TrackerApiError('linear', answer.status, `parent issue not found: ${parentId}`);
    const created = await this.issueCreate({
      ...draftInput(draft, clientKey),
      teamId: parent.team.id,
      parentId,
    });
    // A sub-issue takes over the project of its parent, but not its cycle.
    return parent.cycle ? this.place(created, { cycleId: parent.cycle.id }) : created;
  }

  async createIssue(
    { containerId, narrowKind, narrowId }: TrackerSelection,
    draft: IssueDraft,
    clientKey: string,
  ): Promise<TrackerIssue> {
    // Filed in the team first and then moved to the project or cycle. The client key becomes the
    // id of the issue, so it can be found by that key even if the answer to the create is lost.
    const created = await this.issueCreate({ ...draftInput(draft, clientKey), teamId: containerId });
    if (narrowKind === 'project') return this.place(created, { projectId: narrowId });
    if (narrowKind === 'cycle') return this.place(created, { cycleId: narrowId });
    return created;
  }

  async updateIssueState(id: string, stateId: string): Promise<void> {
    const variables = { id, input: { stateId } };
    const answer = await this.request(linear.UPDATE_ISSUE_STATE_MUTATION, variables, linear.updateAnswer);
    // A refusal can arrive as a regular answer with `success` false or a null payload, which
    // `read` lets pass.
    if (!answer.issueUpdate?.success) throw failedWrite(`issueUpdate reported failure for ${id}`);
  }

  async updateIssueContent(id: string, patch: IssueContentPatch): Promise<TrackerIssue> {
    const { title, description, priority } = patch;
    // `in` tells a field left out from one that is set to null: `{ description: null }` sends the
    // null, while `{}` sends nothing. A null priority is sent as 0.
    return this.issueUpdate(id, {
      ...('title' in patch && { title }),
      ...('description' in patch && { description }),
      ...('priority' in patch && priorityInput(priority ?? '0')),
    });
  }

  async archiveIssue(id: string): Promise<void> {
    const answer = await this.execute(linear.ARCHIVE_ISSUE_MUTATION, { id });
    // An issue that is already gone counts as archived, so repeating the call does no harm.
    if (isEntityNotFoundError(answer)) return;
    const { issueArchive } = read(answer, linear.archiveAnswer);
    if (!issueArchive?.success) throw failedWrite(`issueArchive reported failure for ${id}`);
  }

  private listTeams() {
    return this.paginate(linear.LIST_TEAMS_QUERY, {}, linear.teamsAnswer, ({ teams }) => teams);
  }

  private listProjects() {
    return this.paginate(linear.LIST_PROJECTS_QUERY, {}, linear.projectsAnswer, ({ projects }) => projects);
  }

  private async issueCreate(input: Variables): Promise<TrackerIssue> {
    const { issueCreate } = await this.request(linear.CREATE_ISSUE_MUTATION, { input }, linear.createAnswer);
    // Both are needed: `success` without an issue would leave nothing to map and no id to return.
    if (!issueCreate?.success || !issueCreate.issue) throw failedWrite('issueCreate reported failure');
    return mapIssueNode(issueCreate.issue);
  }

  /**
   * Serves content changes as well as `place`. The returned issue comes from the answer, so it
   * shows what the tracker holds after the write.
   */
  private async issueUpdate(id: string, input: Variables): Promise<TrackerIssue> {
    const variables = { id, input };
    const answer = await this.request(linear.UPDATE_ISSUE_CONTENT_MUTATION, variables, linear.updateAnswer);
    const { success, issue } = answer.issueUpdate ?? {};
    if (!success || !issue) throw failedWrite(`issueUpdate reported failure for ${id}`);
    return mapIssueNode(issue);
  }

  /** Into the part of the team that the connection lists, or nobody would hear of its changes. */
  private async place(created: TrackerIssue, input: Variables): Promise<TrackerIssue> {
    try {
      // Without `await` the rejection would leave the method past the `catch`, and an issue that
      // was filed would look like a failed create.
      return await this.issueUpdate(created.externalId, input);
    } catch {
      return created; // it is filed, and a second create would not place it any better
    }
  }

  /**
   * Follows the cursors from page to page and returns the nodes in the order received. 450 nodes
   * at 100 a page take five requests, the first with `after` null. A failing page rejects the
   * whole call, so a partial list never passes for a complete one.
   */
  private async paginate<Answer, Node>(
    query: string,
    variables: Variables,
    schema: z.ZodType<Answer>,
    pageOf: (answer: Answer) => linear.Connection<Node>,
  ): Promise<Node[]> {
    const listing = new PatientListing();
    const nodes: Node[] = [];
    for (let after: string | null = null; ; ) {
      // Gets a function and not a running request, so that the listing decides when the request is
      // sent. `pageOf` may throw too, as `issuesOfTeam` does.
      const page = pageOf(await listing.page(() => this.request(query, { ...variables, after }, schema)));
      nodes.push(...page.nodes);
      after = page.pageInfo.endCursor ?? null;
      // A null cursor also ends the loop, because asking with it would fetch the first page again.
      if (!page.pageInfo.hasNextPage || after === null) return nodes;
    }
  }

  private async request<Answer>(
    query: string,
    variables: Variables,
    schema: z.ZodType<Answer>,
  ): Promise<Answer> {
    return read(await this.execute(query, variables), schema);
  }

  /** Errors that Linear reports are part of the answer. */
  private async execute(query: string, variables: Variables): Promise<LinearAnswer> {
    const { apiKey, origin = ORIGIN } = this.options;
    const request = {
      url: `${origin}/graphql`,
      method: 'POST',
      headers: { Authorization: apiKey },
      body: { query, variables },
    };
    const answer = await sendToTracker('linear', request, this.options);
    const body = jsonIn('linear', answer);
    // A body that isn't an object leaves `data` null and no errors, which `read` then judges by
    // the status.
    const { data = null, errors } = isRecord(body) ? body : {};
    return {
      data,
      errors: Array.isArray(errors) ? errors.map(toLinearError) : [],
      status: answer.status,
      retryAfterMs: answer.retryAfterMs,
    };
  }
}

/** Checks an answer and hands out what it holds. */
function read<Answer>(answer: LinearAnswer, schema: z.ZodType<Answer>): Answer {
  // The order of the checks matters. A refused key may come under status 200 or 400, so it is
  // looked for first; reported errors say more than the bare status, so they come next. Data that
  // arrives along with errors is dropped.
  const { data, errors, status, retryAfterMs } = answer;
  const messages = errors.map(({ message }) => message).join('; ');
  if (status === 401 || errors.some(isAuthError))
    throw new TrackerAuthError('linear', status, `Linear refused the API key. ${messages}`.trim());
  if (errors.length > 0) throw new TrackerApiError('linear', meaningOf(answer), messages, retryAfterMs);
  if (!isOk(answer))
    throw new TrackerApiError('linear', status, `unexpected HTTP status ${status}`, retryAfterMs);
  if (data === null) throw new TrackerApiError('linear', status, 'empty response body');
  return checked('linear', status, data, schema);
}

/**
 * Brings any reported error into one form: `authentication_error` becomes `authentication error`,
 * a missing message becomes `unknown error` and a missing type an empty string. The comparisons
 * below count on the spaces.
 */
function toLinearError(error: unknown): LinearError {
  const { message, extensions } = isRecord(error) ? error : {};
  const type = isRecord(extensions) ? extensions.type : undefined;
  return { message: String(message ?? 'unknown error'), type: String(type ?? '').replaceAll('_', ' ') };
}

function isAuthError({ type }: LinearError): boolean {
  return type === 'authentication error';
}

/** Linear reports several mistakes under the same type, so only its words tell. */
function isEntityNotFoundError({ errors }: LinearAnswer): boolean {
  return errors.some(
    ({ type, message }) => type !== 'authentication error' && /entity not found/i.test(message),
  );
}

/** Refusals that no repetition changes. Linear may report them under a status that says nothing of the kind. */
const REFUSALS = ['invalid input', 'user error', 'graphql error', 'forbidden', 'feature not accessible'];

/**
 * Gives the status that callers should act on. `ratelimited` under 400 becomes 429, `forbidden`
 * under 200 becomes 400, and `internal error` under 200 stays 200. A status other than 200 is
 * replaced only for rate limits.
 */
function meaningOf({ errors, status }: LinearAnswer): number {
  if (errors.some(({ type }) => type === 'ratelimited')) return 429;
  return status === 200 && errors.some(({ type }) => REFUSALS.includes(type)) ? 400 : status;
}

/** The answer doesn't say whether a repetition would help. */
function failedWrite(message: string): TrackerApiError {
  return new TrackerApiError('linear', null, message);
}

/**
 * Partial, so that the compiler makes `listStates` deal with a type that isn't listed here.
 */
const STATE_TYPE_TO_GROUP: Partial<Record<string, TrackerStateGroup>> = {
  triage: 'triage',
  backlog: 'backlog',
  unstarted: 'unstarted',
  started: 'started',
  completed: 'completed',
  canceled: 'cancelled',
  duplicate: 'cancelled',
};

/**
 * The team condition is there for each kind, since a project can span several teams. With kind
 * `all` and no `sinceIso` it is the only one; a false operand spreads to nothing.
 */
function buildIssueFilter({ containerId, narrowKind, narrowId }: TrackerSelection, sinceIso?: string) {
  return {
    team: { id: { eq: containerId } },
    ...(narrowKind === 'project' && { project: { id: { eq: narrowId } } }),
    ...(narrowKind === 'cycle' && { cycle: { id: { eq: narrowId } } }),
    ...(sinceIso !== undefined && { updatedAt: { gte: sinceIso } }),
  };
}

function issuesOfTeam<Node>(answer: {
  team?: unknown;
  issues: linear.Connection<Node>;
}): linear.Connection<Node> {
  // Checked on each page, so a team that disappears midway also ends the listing with an error. An
  // empty result could be taken for a backlog whose issues are all gone.
  if (answer.team) return answer.issues;
  throw new TrackerApiError('linear', null, 'the team is gone, or this API key may no longer see it');
}

/**
 * Leaves out what the draft doesn't set. A null description is omitted here, whereas an update
 * sends it.
 */
function draftInput({ title, description, stateId, priority }: IssueDraft, clientKey: string): Variables {
  return {
    id: clientKey,
    title,
    ...(description !== null && { description }),
    ...(stateId !== undefined && { stateId }),
    ...(priority !== undefined && priorityInput(priority)),
  };
}

/** Nothing for a word that Linear doesn't have. */
function priorityInput(token: string): { priority?: number } {
  // `3` gives `{ priority: 3 }`; `high`, `5` or an empty string give `{}`, so the field is left
  // out and the write goes ahead.
  return /^[0-4]$/.test(token) ? { priority: Number(token) } : {};
}

/**
 * An empty description becomes null, and priority 2 becomes the token `2`. The recovery key stays
 * null because the id already is the client key.
 */
function mapIssueNode(node: linear.IssueNode): TrackerIssue {
  const { assignee } = node;
  return {
    externalId: node.id,
    identifier: node.identifier,
    title: node.title,
    description: node.description || null,
    url: node.url,
    stateId: node.state.id,
    assignee: assignee
      ? {
          id: assignee.id,
          name: assignee.name,
          initials: deriveInitials(assignee.displayName || assignee.name),
        }
      : null,
    estimate: node.estimate ?? null,
    parentExternalId: node.parent?.id ?? null,
    updatedAt: node.updatedAt,
    archivedAt: node.archivedAt ?? null,
    priority: String(node.priority),
    category: null,
    recoveryClientKey: null,
  };
}
