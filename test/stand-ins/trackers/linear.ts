/*
 * Answers GraphQL requests in the manner of Linear, on top of the shared issues. answerLinear
 * checks the route and the key, then lets the graphql library run the document against the schema,
 * with a new Linear object as its root. The resolvers turn the model's records into objects whose
 * links to other records are functions, called only when a query asks for that field. Teams in the
 * hidden set are treated as if they did not exist, together with their issues, projects and
 * cycles.
 */
import { buildSchema, GraphQLError, graphql } from 'graphql';
import type { Container, Issue, Part, Person, State, TrackerModel } from './model';
import type { ScriptedTrackers, TrackerAnswer, TrackerRequest } from './server';

/** The fields and arguments that the service's own client package declares, as far as they are needed here. */
const SCHEMA = buildSchema(`
  scalar DateTime
  scalar DateTimeOrDuration

  type Query {
    viewer: User!
    organization: Organization!
    teams(first: Int, after: String): TeamConnection!
    team(id: String!): Team!
    projects(first: Int, after: String): ProjectConnection!
    issues(first: Int, after: String, filter: IssueFilter, includeArchived: Boolean): IssueConnection!
    issue(id: String!): Issue!
  }
  type Mutation {
    issueCreate(input: IssueCreateInput!): IssuePayload!
    issueUpdate(id: String!, input: IssueUpdateInput!): IssuePayload!
    issueArchive(id: String!, trash: Boolean): IssueArchivePayload!
  }

  type User { id: ID! name: String! displayName: String! }
  type Organization { id: ID! name: String! }
  type WorkflowState { id: ID! name: String! color: String! type: String! }
  type Cycle { id: ID! number: Float! name: String team: Team! }
  type Project { id: ID! name: String! teams(first: Int, after: String): TeamConnection! }
  type Team {
    id: ID! name: String! key: String!
    projects(first: Int, after: String): ProjectConnection!
    cycles(first: Int, after: String): CycleConnection!
    states(first: Int, after: String): WorkflowStateConnection!
  }
  type Issue {
    id: ID! identifier: String! title: String! description: String url: String!
    state: WorkflowState! assignee: User estimate: Float parent: Issue
    team: Team! project: Project cycle: Cycle
    updatedAt: DateTime! archivedAt: DateTime trashed: Boolean priority: Float!
  }

  type PageInfo { hasNextPage: Boolean! endCursor: String }
  type TeamConnection { nodes: [Team!]! pageInfo: PageInfo! }
  type ProjectConnection { nodes: [Project!]! pageInfo: PageInfo! }
  type CycleConnection { nodes: [Cycle!]! pageInfo: PageInfo! }
  type WorkflowStateConnection { nodes: [WorkflowState!]! pageInfo: PageInfo! }
  type IssueConnection { nodes: [Issue!]! pageInfo: PageInfo! }
  type IssuePayload { success: Boolean! issue: Issue }
  type IssueArchivePayload { success: Boolean! entity: Issue }

  input IdComparator { eq: ID }
  input DateComparator { gte: DateTimeOrDuration }
  input TeamFilter { id: IdComparator }
  input NullableProjectFilter { id: IdComparator }
  input NullableCycleFilter { id: IdComparator }
  input IssueFilter {
    team: TeamFilter project: NullableProjectFilter cycle: NullableCycleFilter updatedAt: DateComparator
  }
  input IssueCreateInput {
    id: String teamId: String! title: String description: String priority: Int
    stateId: String parentId: String projectId: String cycleId: String
  }
  input IssueUpdateInput {
    title: String description: String priority: Int stateId: String projectId: String cycleId: String
  }
`);

/**
 * The names agree except for "cancelled", which goes out as "canceled". The Record type makes the
 * compiler ask for an entry when a group is added.
 */
const TYPE_OF_GROUP: Record<State['group'], string> = {
  triage: 'triage',
  backlog: 'backlog',
  unstarted: 'unstarted',
  started: 'started',
  completed: 'completed',
  cancelled: 'canceled',
};

/**
 * The third block has to start with 4 and the fourth with 8, 9, a or b. Capital letters do not
 * match.
 */
const VERSION_4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export async function answerLinear(
  { method, path, headers, body }: TrackerRequest,
  trackers: ScriptedTrackers,
): Promise<TrackerAnswer> {
  if (method !== 'POST' || path !== '/graphql') return { status: 404 };
  // The key is compared as it is, with no "Bearer" before it.
  if (headers.authorization !== trackers.apiKey) {
    const problem = { message: 'Authentication required, not authenticated' };
    return { status: 401, body: { errors: [{ ...problem, extensions: { type: 'authentication error' } }] } };
  }
  const { query, variables } = body as { query: string; variables: Record<string, unknown> };
  // The library checks the document and its variables before it calls a resolver, so an unknown
  // field changes nothing. A new root for each request is enough, since the data lives in
  // trackers.
  const result = await graphql({
    schema: SCHEMA,
    source: query,
    variableValues: variables,
    rootValue: new Linear(trackers),
  });
  // A document that the service does not understand is turned down as a whole.
  if (result.data === undefined && result.errors)
    return {
      status: 400,
      body: { errors: result.errors.map(({ message }) => problemOf(message, 'graphql error')) },
    };
  // A refusal thrown by a resolver ends up here: the status is 200 and the errors are in the body,
  // so a client has to look at both.
  return { status: 200, body: result };
}

const problemOf = (message: string, type: string) => ({ message, extensions: { type } });

/**
 * To be thrown by resolvers. The library copies the extensions into the answer, which is how the
 * type reaches the client.
 */
function refusal(message: string, type = 'invalid input'): GraphQLError {
  return new GraphQLError(message, { extensions: { type } });
}

interface PageArgs {
  first?: number;
  after?: string;
}

/**
 * Serves creation and update alike. The schema lets id, teamId and parentId through only for
 * creation.
 */
interface IssueInput {
  id?: string;
  teamId?: string;
  title?: string;
  description?: string | null;
  priority?: number;
  stateId?: string;
  parentId?: string;
  projectId?: string;
  cycleId?: string;
}

interface Filter {
  team?: { id?: { eq?: string } };
  project?: { id?: { eq?: string } };
  cycle?: { id?: { eq?: string } };
  updatedAt?: { gte?: string };
}

/** The roots of the schema. Each method is the resolver of the field with its name. */
class Linear {
  private readonly model: TrackerModel;

  constructor(private readonly trackers: ScriptedTrackers) {
    this.model = trackers.model;
  }

  viewer = () => this.person(this.model.me);
  organization = () => this.model.workspace;

  teams = (args: PageArgs) => pageOf(this.visible().map(this.toTeam), args);

  /**
   * Throws for an unknown team and for a hidden one, with the same words. issueCreate relies on
   * that.
   */
  team = ({ id }: { id: string }) => {
    const team = this.visible().find((candidate) => candidate.id === id);
    if (!team) throw refusal('Entity not found: Team - Could not find referenced Team.');
    return this.toTeam(team);
  };

  projects = (args: PageArgs) => pageOf(this.partsOf('project').map(this.toPart), args);

  issues = ({
    filter = {},
    includeArchived = false,
    ...args
  }: PageArgs & { filter?: Filter; includeArchived?: boolean }) => {
    // A part of the filter that is missing restricts nothing; those that are given all have to
    // hold.
    const { team, project, cycle, updatedAt } = filter;
    // The given moment is brought into ISO form first, because the comparison is between texts. An
    // issue changed at that very moment is included. The newest issues come first.
    const wanted = [...this.model.issues.values()]
      .filter((issue) => this.isVisible(issue.containerId))
      .filter((issue) => includeArchived || issue.archivedAt === null)
      .filter((issue) => !team?.id?.eq || issue.containerId === team.id.eq)
      .filter((issue) => !project?.id?.eq || issue.partIds.includes(project.id.eq))
      .filter((issue) => !cycle?.id?.eq || issue.partIds.includes(cycle.id.eq))
      .filter((issue) => !updatedAt?.gte || issue.updatedAt >= new Date(updatedAt.gte).toISOString())
      .sort((one, other) => (one.createdAt < other.createdAt ? 1 : -1));
    return pageOf(wanted.map(this.toIssue), args);
  };

  /**
   * Unlike the listing, this finds archived issues too, since existing looks only at whether the
   * team is visible.
   */
  issue = ({ id }: { id: string }) => this.toIssue(this.existing(id));

  issueCreate = ({ input }: { input: IssueInput }) => {
    const { id, teamId = '', title, parentId } = input;
    if (!title) throw refusal('Argument Validation Error');
    if (id !== undefined && !VERSION_4.test(id)) throw refusal('id must be a UUID of version 4');
    // The client may choose the id. Using it a second time is refused, so a repeated creation does
    // not make a second issue.
    if (id !== undefined && this.model.issues.has(id)) throw refusal('Entity with this id already exists');
    // Called only for its refusal; the team that it returns is not used.
    this.team({ id: teamId });
    const parent = parentId === undefined ? null : this.existing(parentId);
    // A sub-issue takes over the projects of its parent, but not its cycle.
    const issue = this.model.addIssue(teamId, {
      ...(id !== undefined && { id }),
      title,
      parentId: parent?.id ?? null,
      partIds: parent?.partIds.filter((part) => this.kindOf(part) === 'project') ?? [],
    });
    // The remaining fields take the same way as in an update. A projectId given here replaces the
    // project taken over from the parent.
    this.apply(issue, input);
    return { success: true, issue: this.toIssue(issue) };
  };

  issueUpdate = ({ id, input }: { id: string; input: IssueInput }) => {
    // The edit itself carries no changes; apply writes them to the issue that it returns.
    const issue = this.model.edit(this.existing(id).id, {});
    this.apply(issue, input);
    return { success: true, issue: this.toIssue(issue) };
  };

  issueArchive = ({ id, trash = false }: { id: string; trash?: boolean }) => {
    const issue = this.model.archive(this.existing(id).id, trash);
    return { success: true, entity: this.toIssue(issue) };
  };

  private apply(
    issue: Issue,
    { title, description, priority, stateId, projectId, cycleId }: IssueInput,
  ): void {
    // Only the states of the issue's own team are accepted, so the id of another team's state is
    // refused. State and priority are both checked before the first field is written.
    const { states } = this.visible().find(({ id }) => id === issue.containerId)!;
    if (stateId !== undefined && !states.some(({ id }) => id === stateId))
      throw refusal('Entity not found: WorkflowState - Could not find referenced WorkflowState.');
    if (priority !== undefined && (priority < 0 || priority > 4)) throw refusal('priority must not exceed 4');
    if (title !== undefined) issue.title = title;
    // Undefined means that the field was not sent, so null gets through and empties the
    // description.
    if (description !== undefined) issue.description = description;
    if (priority !== undefined) issue.priority = priority;
    if (stateId !== undefined) issue.stateId = stateId;
    // An issue has at most one part of a kind set this way. With project A and cycle 1, a
    // projectId of B drops A, keeps the cycle and adds B.
    for (const [kind, partId] of [
      ['project', projectId],
      ['cycle', cycleId],
    ] as const) {
      if (partId === undefined) continue;
      // Catches an id that does not exist, whose kind is undefined, as well as a cycle given as a
      // project.
      if (this.kindOf(partId) !== kind) throw refusal(`Entity not found: ${kind}`);
      issue.partIds = [...issue.partIds.filter((part) => this.kindOf(part) !== kind), partId];
    }
  }

  /**
   * Every lookup of a single issue by id goes through here, so a hidden issue gives the same
   * refusal as one that does not exist.
   */
  private existing(id: string): Issue {
    const issue = this.model.issues.get(id);
    if (issue && this.isVisible(issue.containerId)) return issue;
    throw refusal('Entity not found: Issue - Could not find referenced Issue.');
  }

  private visible(): Container[] {
    return this.model.containers.filter(({ id }) => this.isVisible(id));
  }

  private isVisible(containerId: string): boolean {
    // Looks at the set each time instead of keeping a copy, so a team hidden between two requests
    // is gone for the second.
    return !this.trackers.hidden.has(containerId);
  }

  /**
   * Without a containerId it gathers the parts of all visible teams.
   */
  private partsOf(kind: Part['kind'], containerId?: string): Part[] {
    return this.model.parts.filter(
      (part) =>
        part.kind === kind &&
        this.isVisible(part.containerId) &&
        (!containerId || part.containerId === containerId),
    );
  }

  private kindOf(partId: string): Part['kind'] | undefined {
    return this.model.parts.find(({ id }) => id === partId)?.kind;
  }

  private person({ id, name, displayName }: Person) {
    return { id, name, displayName };
  }

  /**
   * An arrow function, like toPart and toIssue, because it is handed to map by itself and would
   * otherwise lose its this.
   */
  private toTeam = ({ id, name, key, states }: Container) => ({
    id,
    name,
    key,
    // Runs only when the query asks for the field, and gets the arguments of that field.
    projects: (args: PageArgs) => pageOf(this.partsOf('project', id).map(this.toPart), args),
    cycles: (args: PageArgs) => pageOf(this.partsOf('cycle', id).map(this.toPart), args),
    states: (args: PageArgs) =>
      pageOf(
        states.map(({ group, ...state }) => ({ ...state, type: TYPE_OF_GROUP[group] })),
        args,
      ),
  });

  /**
   * Projects and cycles share this shape, and the schema picks from it: a cycle shows number and
   * team, a project teams. An empty name turns into null, which the schema allows for a cycle
   * only.
   */
  private toPart = ({ id, name, number, containerId }: Part) => ({
    id,
    name: name || null,
    number,
    team: () => this.team({ id: containerId }),
    // A part belongs to one container, so the list holds a single team.
    teams: (args: PageArgs) => pageOf([this.team({ id: containerId })], args),
  });

  /**
   * The return type is written out because toIssue and issue refer to each other through parent,
   * which TypeScript cannot infer.
   */
  private toIssue = (issue: Issue): { id: string; [field: string]: unknown } => {
    const { containerId, partIds, parentId, assigneeId } = issue;
    const part = (kind: Part['kind']) => {
      const found = this.model.parts.find(
        (candidate) => candidate.kind === kind && partIds.includes(candidate.id),
      );
      return found ? this.toPart(found) : null;
    };
    const state = this.model.containers
      .flatMap(({ states }) => states)
      .find(({ id }) => id === issue.stateId)!;
    const identifier = this.model.identifierOf(issue);
    // The issue's own fields come first, and those that the schema names or shapes differently are
    // added after them. The links are functions, so a chain of parents is followed only as far as
    // the query goes.
    return {
      ...issue,
      identifier,
      url: `${this.trackers.origin}/linear/issue/${identifier}`,
      state: { ...state, type: TYPE_OF_GROUP[state.group] },
      assignee: this.model.people.find(({ id }) => id === assigneeId) ?? null,
      // A parent that is no longer in the model gives null instead of a refusal.
      parent: () => (parentId && this.model.issues.has(parentId) ? this.issue({ id: parentId }) : null),
      team: () => this.team({ id: containerId }),
      project: () => part('project'),
      cycle: () => part('cycle'),
      trashed: issue.isTrashed,
    };
  };
}

function pageOf<Node extends { id: string }>(all: Node[], { first = 50, after }: PageArgs) {
  // The cursor is the id of the last node of the previous page. For a, b, c and after "b", the
  // start is 2 and the page holds c. An unknown cursor gives index -1, so the start is 0 and the
  // listing begins anew.
  const start = after ? all.findIndex(({ id }) => id === after) + 1 : 0;
  // A page has 50 nodes unless first says otherwise, and 250 at the most.
  const nodes = all.slice(start, start + Math.min(first, 250));
  // With 120 nodes and a start of 100, 20 are left for the page, and 100 + 20 is not below 120, so
  // there is no next page.
  const hasNextPage = start + nodes.length < all.length;
  return { nodes, pageInfo: { hasNextPage, endCursor: nodes.at(-1)?.id ?? null } };
}
