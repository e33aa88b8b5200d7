/** What Linear is asked, and how its answers are read. */
import { z } from 'zod';

/**
 * `paginate` needs both fields, so each paged query includes this piece.
 */
const PAGE = 'pageInfo { hasNextPage endCursor }';

/**
 * Has to go along with `issueNode`: a required field that isn't asked for here would make the
 * check of each issue fail.
 */
const ISSUE = `
  id identifier title description url
  state { id }
  assignee { id name displayName }
  estimate
  parent { id }
  updatedAt archivedAt priority`;

export const IDENTITY_QUERY = `query Identity {
  viewer { name displayName }
  organization { id name }
}`;

/**
 * `$after` may be null, which asks for the first page.
 */
export const LIST_TEAMS_QUERY = `query Teams($after: String) {
  teams(first: 100, after: $after) { nodes { id name key } ${PAGE} }
}`;

/**
 * The inner list of teams has no cursor: up to 20 teams come with each project, and only the
 * projects themselves are paged.
 */
export const LIST_PROJECTS_QUERY = `query Projects($after: String) {
  projects(first: 100, after: $after) {
    nodes { id name teams(first: 20) { nodes { id name } } } ${PAGE}
  }
}`;

export const LIST_TEAM_PROJECTS_QUERY = `query TeamProjects($teamId: String!, $after: String) {
  team(id: $teamId) { projects(first: 100, after: $after) { nodes { id name } ${PAGE} } }
}`;

/**
 * The number is fetched because a cycle may have no name to show.
 */
export const LIST_TEAM_CYCLES_QUERY = `query TeamCycles($teamId: String!, $after: String) {
  team(id: $teamId) { cycles(first: 100, after: $after) { nodes { id number name } ${PAGE} } }
}`;

/**
 * Read in one request of up to 250 states, without paging.
 */
export const LIST_TEAM_STATES_QUERY = `query TeamStates($teamId: String!) {
  team(id: $teamId) { states(first: 250) { nodes { id name color type } } }
}`;

/** The team comes along as the proof that the key still sees it: without it, no issue would be listed either. */
const issuesQuery = (name: string, fields: string) => `query ${name}(
  $teamId: String!, $filter: IssueFilter, $after: String
) {
  team(id: $teamId) { id }
  issues(filter: $filter, first: 100, after: $after) { nodes { ${fields} } ${PAGE} }
}`;

/**
 * Both listings share query and filter and differ only in the fields. A change to `issuesQuery`
 * therefore keeps them selecting the same issues.
 */
export const LIST_ISSUES_QUERY = issuesQuery('Issues', ISSUE);
export const LIST_ISSUE_IDS_QUERY = issuesQuery('IssueIds', 'id');

export const GET_ISSUE_QUERY = `query Issue($id: String!) { issue(id: $id) { ${ISSUE} } }`;

/**
 * What a sub-issue needs from its parent: the team to be created in and the cycle to be placed in.
 */
export const GET_ISSUE_TEAM_QUERY = `query IssueTeam($id: String!) {
  issue(id: $id) { team { id } cycle { id } }
}`;

/**
 * Returns the full issue, which saves a second request to read it.
 */
export const CREATE_ISSUE_MUTATION = `mutation CreateIssue($input: IssueCreateInput!) {
  issueCreate(input: $input) { success issue { ${ISSUE} } }
}`;

/**
 * Asks for `success` alone, as a change of state returns no issue to the caller.
 */
export const UPDATE_ISSUE_STATE_MUTATION = `mutation MoveIssue($id: String!, $input: IssueUpdateInput!) {
  issueUpdate(id: $id, input: $input) { success }
}`;

/**
 * The same mutation field as above, but with the issue in the answer. It carries new content as
 * well as the move into a project or cycle.
 */
export const UPDATE_ISSUE_CONTENT_MUTATION = `mutation UpdateIssue($id: String!, $input: IssueUpdateInput!) {
  issueUpdate(id: $id, input: $input) { success issue { ${ISSUE} } }
}`;

/**
 * With `trash: true` the issue goes to the trash and not merely to the archive.
 */
export const ARCHIVE_ISSUE_MUTATION = `mutation ArchiveIssue($id: String!) {
  issueArchive(id: $id, trash: true) { success }
}`;

const text = z.string();
const reference = z.object({ id: text });

/**
 * Fields marked `nullish` may be null or absent, and `mapIssueNode` turns both into null. If any
 * other is missing, the check of the whole answer fails.
 */
export const issueNode = z.object({
  id: text,
  identifier: text,
  title: text,
  description: text.nullish(),
  url: text,
  state: reference,
  assignee: z.object({ id: text, name: text, displayName: text.nullish() }).nullish(),
  estimate: z.number().nullish(),
  parent: reference.nullish(),
  updatedAt: text,
  archivedAt: text.nullish(),
  priority: z.number(),
});
/**
 * Derived from the schema, so a changed field shows up as a type error in `mapIssueNode`.
 */
export type IssueNode = z.infer<typeof issueNode>;

/**
 * Builds the schema of one page around a node schema. The cursor may be null or absent, which
 * `paginate` takes as the end.
 */
const connection = <Node extends z.ZodType>(node: Node) =>
  z.object({
    nodes: z.array(node),
    pageInfo: z.object({ hasNextPage: z.boolean(), endCursor: text.nullish() }),
  });

/**
 * The same shape as a generic type, so that `paginate` can infer the node type from the page it is
 * handed.
 */
export interface Connection<Node> {
  nodes: Node[];
  pageInfo: { hasNextPage: boolean; endCursor?: string | null };
}

const named = z.object({ id: text, name: text });

export const identityAnswer = z.object({
  viewer: z.object({ name: text, displayName: text.nullish() }),
  organization: named,
});
export const teamsAnswer = z.object({ teams: connection(named.extend({ key: text })) });
export const projectsAnswer = z.object({
  projects: connection(named.extend({ teams: z.object({ nodes: z.array(named) }) })),
});
/**
 * A null team passes the check here and below, which leaves it to the adapter to decide what that
 * means: no entries for projects, cycles and states, an error for issues.
 */
export const teamProjectsAnswer = z.object({ team: z.object({ projects: connection(named) }).nullish() });
export const teamCyclesAnswer = z.object({
  team: z
    .object({ cycles: connection(z.object({ id: text, number: z.number(), name: text.nullish() })) })
    .nullish(),
});
export const teamStatesAnswer = z.object({
  team: z
    .object({ states: z.object({ nodes: z.array(named.extend({ color: text, type: text })) }) })
    .nullish(),
});
export const issuesAnswer = z.object({ team: reference.nullish(), issues: connection(issueNode) });
export const issueIdsAnswer = z.object({ team: reference.nullish(), issues: connection(reference) });
export const issueAnswer = z.object({ issue: issueNode.nullish() });
export const issueTeamAnswer = z.object({
  issue: z.object({ team: reference, cycle: reference.nullish() }).nullish(),
});
/**
 * The issue is optional because the state change and the archiving don't ask for it. Methods that
 * need it check for it themselves.
 */
const written = z.object({ success: z.boolean(), issue: issueNode.nullish() }).nullish();
export const createAnswer = z.object({ issueCreate: written });
export const updateAnswer = z.object({ issueUpdate: written });
export const archiveAnswer = z.object({ issueArchive: written });
