/*
 * Answers requests in the form of Plane's API from the shared model. A request has to pass the
 * key, the workspace and the project before it reaches states, cycles, modules or work items, and
 * the first mismatch ends it with an error. Input for a work item is checked, then translated into
 * fields of the shared issue, and the answer is built from the issue as stored. Lists go out in
 * pages.
 */
import type { Container, Issue, Part, Person } from './model';
import type { ScriptedTrackers, TrackerAnswer, TrackerRequest } from './server';

/** By the number that the shared issues have for them. */
const PRIORITIES = ['none', 'urgent', 'high', 'medium', 'low'];

const NOT_FOUND: TrackerAnswer = { status: 404, body: { error: 'The requested resource does not exist.' } };
const refusal = (error: string): TrackerAnswer => ({ status: 400, body: { error } });

interface ItemInput {
  name?: string;
  description_html?: string;
  parent?: string | null;
  state?: string;
  priority?: string;
}

export async function answerPlane(
  request: TrackerRequest,
  trackers: ScriptedTrackers,
): Promise<TrackerAnswer> {
  const { method, path, query, headers, body } = request;
  // Comes before any look at the path, so a wrong key gets 401 even where the path does not exist.
  if (headers['x-api-key'] !== trackers.apiKey) return { status: 401, body: { detail: 'Invalid token' } };
  const { model, hidden } = trackers;
  if (path === '/api/v1/users/me/') return { status: 200, body: toUser(model.me) };
  // `/api/v1/workspaces/ferry/projects/p1/cycles/c1/` gives the slug `ferry`, the project `p1` and
  // the rest `cycles/c1/`. Without a project the id stays undefined, which asks for the list. A
  // path that does not match leaves the slug undefined too, and so ends in 404.
  const [, slug, projectId, rest = ''] =
    /^\/api\/v1\/workspaces\/([^/]+)\/projects\/(?:([^/]+)\/(.*))?$/.exec(path) ?? [];
  if (slug !== model.workspace.slug) return NOT_FOUND;

  // Both the list and the lookup below use this selection, so a hidden project answers just like
  // one that does not exist.
  const visible = model.containers.filter(({ id }) => !hidden.has(id));
  if (projectId === undefined) return pageOf(visible.map(toProject), query);
  const project = visible.find(({ id }) => id === projectId);
  if (!project) return NOT_FOUND;
  if (rest === '') return { status: 200, body: toProject(project) };
  if (rest === 'states/') return pageOf(project.states, query);

  // `cycles/c1/cycle-issues/` splits into `cycles`, `c1`, `cycle-issues` and an empty end. For
  // `cycles/` the id is empty, which is why the checks below test for a falsy id and not for
  // undefined.
  const [collection = '', id, members] = rest.split('/');
  if (collection === 'cycles' || collection === 'modules') {
    const kind = collection === 'cycles' ? 'cycle' : 'module';
    const parts = model.parts.filter((part) => part.containerId === projectId && part.kind === kind);
    if (!id) return pageOf(parts.map(toPart), query);
    const part = parts.find((candidate) => candidate.id === id);
    if (!part || members !== `${kind}-issues`) return NOT_FOUND;
    return answerMembers(part, request, trackers);
  }
  // Exactly one of the two names is served at a time; the other answers 404, which lets a client
  // find out which one to use.
  if (collection !== (trackers.plane.knowsOnlyIssues ? 'issues' : 'work-items')) return NOT_FOUND;

  const items = [...model.issues.values()].filter(({ containerId }) => containerId === projectId);
  const show = (issue: Issue) => toItem(issue, trackers, query);
  if (!id) {
    // The map keeps the order of insertion, so reversing it puts the newest first. Archived issues
    // are left out here but can still be fetched by id.
    if (method !== 'POST')
      return pageOf(
        items
          .filter(({ archivedAt }) => !archivedAt)
          .reverse()
          .map(show),
        query,
      );
    const input = body as ItemInput;
    // `problemWith` lets a missing name pass because a PATCH may leave it out; only creation
    // insists on one. An empty name has already been refused there.
    const problem =
      problemWith(input, project, items) ?? (input.name ? null : 'name: This field is required.');
    if (problem) return refusal(problem);
    const created = model.addIssue(projectId, { title: input.name! });
    // Assigned directly and not through `edit`, so a new issue keeps `updatedAt` equal to
    // `createdAt`.
    return { status: 201, body: show(Object.assign(created, changesOf(input))) };
  }
  const item = items.find((candidate) => candidate.id === id);
  if (!item) return NOT_FOUND;
  if (method === 'GET') return { status: 200, body: show(item) };
  if (method !== 'PATCH') return { status: 405 };
  // Checked before `edit`, so a refused request leaves both the issue and its `updatedAt` as they
  // were.
  const problem = problemWith(body as ItemInput, project, items);
  if (problem) return refusal(problem);
  return { status: 200, body: show(model.edit(id, changesOf(body as ItemInput))) };
}

function answerMembers(
  part: Part,
  { method, query, body }: TrackerRequest,
  trackers: ScriptedTrackers,
): TrackerAnswer {
  const { model } = trackers;
  if (method === 'POST') {
    const { issues } = body as { issues: string[] };
    // Goes through `edit`, so joining a cycle or module also renews the issue's `updatedAt`.
    for (const id of issues) model.edit(id, { partIds: [...model.issue(id).partIds, part.id] });
    return { status: 200, body: [] };
  }
  const members = [...model.issues.values()].filter(({ partIds }) => partIds.includes(part.id));
  // As a link, the row's own id is not that of the issue, which stands under `issue`; the part's
  // id stands under `cycle` or `module`.
  const rows = members.map((issue) =>
    trackers.plane.listsMembersAsLinks
      ? { id: `link-${issue.id}`, issue: issue.id, [part.kind]: part.id }
      : toItem(issue, trackers, query),
  );
  return pageOf(rows, query);
}

function problemWith(
  { parent, state, priority, name }: ItemInput,
  project: Container,
  items: Issue[],
): string | null {
  if (name === '') return 'name: This field may not be blank.';
  // Null passes, as it takes the parent away. Any other parent has to be an issue of the same
  // project.
  if (parent && !items.some(({ id }) => id === parent)) return 'Parent is not valid issue_id';
  if (state !== undefined && !project.states.some(({ id }) => id === state)) return 'State is not valid';
  if (priority !== undefined && !PRIORITIES.includes(priority)) return `"${priority}" is not a valid choice.`;
  return null;
}

/**
 * An absent field adds nothing and so leaves the issue's value alone, while a null parent is kept
 * and clears it. `high` becomes 2. Names of priorities must have passed `problemWith`, since
 * `indexOf` gives -1 for an unknown one.
 */
function changesOf({ name, description_html, parent, state, priority }: ItemInput): Partial<Issue> {
  return {
    ...(name !== undefined && { title: name }),
    ...(description_html !== undefined && { description: description_html }),
    ...(parent !== undefined && { parentId: parent }),
    ...(state !== undefined && { stateId: state }),
    ...(priority !== undefined && { priority: PRIORITIES.indexOf(priority) }),
  };
}

function toUser({ id, name, displayName }: Person) {
  // "Ada Lovelace" gives both names; "Bob" gets an empty last name.
  const [first_name, last_name = ''] = name.split(' ');
  return { id, first_name, last_name, display_name: displayName, email: `${displayName}@ferry.example` };
}

function toProject({ id, name, key }: Container) {
  return { id, name, identifier: key };
}

function toPart({ id, name }: Part) {
  return { id, name };
}

function toItem(issue: Issue, { model }: ScriptedTrackers, query: URLSearchParams) {
  if (query.get('fields') === 'id') return { id: issue.id };
  const assignee = model.people.find(({ id }) => id === issue.assigneeId);
  const isExpanded = query.get('expand')?.split(',').includes('assignees');
  // No description becomes `<p></p>`, which is empty once stripped and so goes out as null in
  // `description_stripped`.
  const html = htmlOf(issue.description);
  return {
    id: issue.id,
    sequence_id: issue.number,
    name: issue.title,
    description_html: html,
    description_stripped: html.replace(/<[^>]*>/g, '') || null,
    state: issue.stateId,
    assignees: assignee ? [isExpanded ? toUser(assignee) : assignee.id] : [],
    estimate_point: issue.estimate,
    parent: issue.parentId,
    updated_at: issue.updatedAt,
    archived_at: issue.archivedAt,
    priority: PRIORITIES[issue.priority],
  };
}

/** Issues that were not filed through Plane have their texts in Markdown. */
function htmlOf(description: string | null): string {
  if (!description || description.startsWith('<')) return description || '<p></p>';
  // A blank line parts paragraphs and a single break becomes `<br>`: "a", "b" below it and "c"
  // after a blank line give `<p>a<br>b</p><p>c</p>`. Other Markdown stays as it is.
  const paragraphs = description.split('\n\n').map((text) => `<p>${text.replaceAll('\n', '<br>')}</p>`);
  return paragraphs.join('');
}

/** A cursor names the size of the pages and the number of the next one. */
function pageOf(rows: object[], query: URLSearchParams): TrackerAnswer {
  const size = Math.min(Number(query.get('per_page') ?? 100), 100);
  // The page is the second field of the cursor, counted from 0. The size comes from `per_page`
  // alone, so a client has to repeat it with each cursor.
  const page = Number(query.get('cursor')?.split(':')[1] ?? 0);
  const results = rows.slice(page * size, (page + 1) * size);
  // With 250 rows and a size of 100, page 2 holds the last 50, and 300 < 250 is false.
  // `next_cursor` is sent even then, so this flag is what tells the end.
  const next_page_results = (page + 1) * size < rows.length;
  return { status: 200, body: { results, next_cursor: `${size}:${page + 1}:0`, next_page_results } };
}
