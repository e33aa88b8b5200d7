/*
 * Answers requests in the manner of Dart's public REST interface, on top of the shared issues.
 * After the key is checked, the fixed routes come first, then creation, and whatever remains is
 * taken as the id of a single task. Dart speaks in names where the model has ids and numbers:
 * changesOf translates what comes in, and toTask what goes out. Boards in the hidden set are left
 * out, and their tasks count as not there.
 */
import type { Container, Issue, TrackerModel } from './model';
import type { ScriptedTrackers, TrackerAnswer, TrackerRequest } from './server';

/** By the number that the shared issues have for them; 0 is none. */
const PRIORITIES = [undefined, 'Critical', 'High', 'Medium', 'Low'];
const TYPES = ['Task', 'Feature', 'Bug'];

const NOT_FOUND: TrackerAnswer = { status: 404, body: { detail: 'Not found.' } };

interface TaskInput {
  id?: string;
  title?: string;
  description?: string | null;
  dartboard?: string;
  parentId?: string;
  status?: string;
  priority?: string | null;
  type?: string | null;
}

export async function answerDart(
  { method, path, query, headers, body }: TrackerRequest,
  trackers: ScriptedTrackers,
): Promise<TrackerAnswer> {
  if (headers.authorization !== `Bearer ${trackers.apiKey}`) return { status: 401 };
  const { model, hidden } = trackers;
  const route = path.replace('/api/v0/public', '');
  const boards = model.containers.filter(({ id }) => !hidden.has(id));
  const isThere = ({ isTrashed, containerId }: Issue) =>
    !isTrashed && boards.some(({ id }) => id === containerId);
  const show = (issue: Issue) => ({ status: 200, body: { item: toTask(issue, model) } });

  if (route === '/me') {
    const { id, name, displayName } = model.me;
    return {
      status: 200,
      body: { isLoggedIn: true, user: { id, name, email: `${displayName}@ferry.example` } },
    };
  }
  if (route === '/config') {
    // Statuses are listed by name for all boards together, so a name that several boards share
    // appears once.
    const statuses = [...new Set(boards.flatMap(({ states }) => states.map(({ name }) => name)))];
    const assignees = model.people.map(({ name }) => ({ name }));
    const dartboards = boards.map(({ name }) => name);
    return {
      status: 200,
      body: { dartboards, statuses, assignees, types: TYPES, priorities: PRIORITIES.slice(1), tags: [] },
    };
  }
  if (route === '/tasks/list') {
    const tasks = [...model.issues.values()].filter(isThere).map((issue) => toTask(issue, model));
    return listed(tasks, query);
  }
  // A request without a body gets an empty item, which passes the check below, so GET and DELETE
  // need no case of their own.
  const { item = {} } = (body ?? {}) as { item?: TaskInput };
  // Runs before anything is written, so a bad status, priority or type leaves the issues as they
  // were.
  const problem = problemWith(item, boards);
  if (problem) return { status: 400, body: { item: [problem] } };
  if (route === '/tasks' && method === 'POST') {
    // Null means that no parent was asked for, undefined that the one asked for does not exist;
    // only the latter is refused.
    const parent = item.parentId === undefined ? null : model.issues.get(item.parentId);
    if (!item.title || parent === undefined || (parent && !isThere(parent))) return { status: 400 };
    // A dartboard that is missing or unknown falls back to the first visible one.
    const board = boards.find(({ name }) => name === item.dartboard) ?? boards[0]!;
    const created = model.addIssue(board.id, { title: item.title, parentId: parent?.id ?? null });
    // The issue has to exist first, because changesOf looks up the status name in the container of
    // the issue.
    return show(Object.assign(created, changesOf(item, created, model)));
  }
  // An unknown route ends here too: it matches no task id and gets the 404.
  const task = model.issues.get(decodeURIComponent(route.replace('/tasks/', '')));
  if (!task || !isThere(task)) return NOT_FOUND;
  if (method === 'GET') return show(task);
  if (method === 'DELETE') return show(model.archive(task.id, true));
  // The id in the body has to repeat the one in the path.
  if (method !== 'PUT' || item.id !== task.id) return { status: 400 };
  return show(model.edit(task.id, changesOf(item, task, model)));
}

type Task = ReturnType<typeof toTask>;

/** An unknown dartboard is no mistake: it has no tasks. */
function listed(tasks: Task[], query: URLSearchParams): TrackerAnswer {
  // Builds a test for one query parameter. A parameter that was not sent lets every task pass.
  const wanted = (name: string, matches: (task: Task, value: string) => boolean) => {
    const value = query.get(name);
    return (task: Task) => value === null || matches(task, value);
  };
  // Despite its name, updated_at_after includes the moment itself. Finished tasks are left out
  // unless no_defaults is "true".
  const found = tasks
    .filter(wanted('dartboard', ({ dartboard }, title) => dartboard === title))
    .filter(wanted('parent_id', ({ parentId }, id) => parentId === id))
    .filter(wanted('description', ({ description }, text) => description.includes(text)))
    .filter(wanted('updated_at_after', ({ updatedAt }, moment) => updatedAt >= moment))
    .filter(({ completedAt }) => query.get('no_defaults') === 'true' || completedAt === null);
  // count covers all matches, not the page. With 120 found, offset 100 and limit 50, there are 20
  // results and a count of 120, which tells a client that it has reached the end.
  const start = Number(query.get('offset') ?? 0);
  const page = found.slice(start, start + Number(query.get('limit') ?? 50));
  // The description can be searched, but a listing does not return it; reading the single task
  // does.
  const results = page.map(({ description: _, ...concise }) => concise);
  return { status: 200, body: { count: found.length, results } };
}

function problemWith({ status, priority, type }: TaskInput, boards: Container[]): string | null {
  if (status !== undefined && !boards.some(({ states }) => states.some(({ name }) => name === status)))
    return `Invalid status "${status}"`;
  // Null passes here, and likewise for the type, since it clears the value.
  if (priority && !PRIORITIES.includes(priority))
    return `Invalid priority. Valid ones: ${PRIORITIES.slice(1)}`;
  if (type && !TYPES.includes(type)) return `Invalid type. Valid ones: ${TYPES}`;
  return null;
}

function changesOf(
  { title, description, status, priority, type }: TaskInput,
  { containerId }: Issue,
  model: TrackerModel,
): Partial<Issue> {
  // Only fields that were sent become keys, so the others keep their value. "High" becomes 2, a
  // null priority 0, and "*two*" is stored as "_two_".
  return {
    ...(title !== undefined && { title }),
    // Dart writes Markdown in a form of its own.
    ...(description !== undefined && { description: description?.replace(/\*(\w+)\*/g, '_$1_') ?? null }),
    ...(status !== undefined && { stateId: model.state(containerId, status).id }),
    ...(priority !== undefined && { priority: priority ? PRIORITIES.indexOf(priority) : 0 }),
    ...(type !== undefined && { category: type }),
  };
}

function toTask(issue: Issue, model: TrackerModel) {
  const board = model.containers.find(({ id }) => id === issue.containerId)!;
  const state = board.states.find(({ id }) => id === issue.stateId)!;
  // The model's issue is not asked for a finishing time: completedAt repeats updatedAt while the
  // state is completed or cancelled.
  const isFinished = state.group === 'completed' || state.group === 'cancelled';
  return {
    id: issue.id,
    htmlUrl: `https://app.dartai.com/t/${issue.id}`,
    title: issue.title,
    description: issue.description ?? '',
    dartboard: board.name,
    parentId: issue.parentId,
    status: state.name,
    assignee: model.people.find(({ id }) => id === issue.assigneeId)?.name ?? null,
    size: issue.estimate,
    // Whatever is unset has no key at all.
    ...(issue.priority > 0 && { priority: PRIORITIES[issue.priority] }),
    ...(issue.category && { type: issue.category }),
    createdAt: issue.createdAt,
    updatedAt: issue.updatedAt,
    completedAt: isFinished ? issue.updatedAt : null,
  };
}
