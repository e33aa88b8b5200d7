/*
 * Holds containers, their parts and their issues in memory and hands them out for reading and
 * changing. Issues refer to containers, states, parts and people by id alone, so a container has
 * to be added before its issues. New and edited issues take their times from one clock that moves
 * forward with each reading. Lookups return the stored objects themselves, not copies, so a change
 * to a result is a change to the model.
 */
import { randomUUID } from 'node:crypto';

/** A Linear team, a Plane project, a Dart dartboard. */
export interface Container {
  id: string;
  name: string;
  /** Begins the numbers of its issues. */
  key: string;
  states: State[];
}

export interface State {
  id: string;
  name: string;
  color: string;
  group: 'triage' | 'backlog' | 'unstarted' | 'started' | 'completed' | 'cancelled';
}

/** A part of a container: a project, a cycle or a module. */
export interface Part {
  id: string;
  kind: 'project' | 'cycle' | 'module';
  name: string;
  number: number;
  containerId: string;
}

export interface Person {
  id: string;
  name: string;
  displayName: string;
}

export interface Issue {
  id: string;
  number: number;
  containerId: string;
  title: string;
  /** As the client sent it. */
  description: string | null;
  stateId: string;
  assigneeId: string | null;
  estimate: number | null;
  parentId: string | null;
  /** 0 is none, 1 the most urgent, 4 the lowest. */
  priority: number;
  category: string | null;
  /** Parts of the container that it belongs to. */
  partIds: string[];
  createdAt: string;
  updatedAt: string;
  archivedAt: string | null;
  isTrashed: boolean;
}

/**
 * Two states share the group `started`, so a group alone does not single out a state; lookups go
 * by name.
 */
const GROUPS = [
  ['Backlog', 'backlog'],
  ['Todo', 'unstarted'],
  ['In Progress', 'started'],
  ['In Review', 'started'],
  ['Done', 'completed'],
  ['Canceled', 'cancelled'],
] as const;

/** What every scripted tracker keeps. Tests act on it as a colleague in the tracker would. */
export class TrackerModel {
  readonly workspace = { id: 'workspace-1', name: 'Ferry', slug: 'ferry' };
  readonly me: Person = { id: 'user-ada', name: 'Ada Lovelace', displayName: 'ada' };
  readonly people: Person[] = [this.me, { id: 'user-bob', name: 'Bob', displayName: 'bob' }];
  readonly containers: Container[] = [];
  readonly parts: Part[] = [];
  readonly issues = new Map<string, Issue>();
  /** No two changes happen at the same moment. */
  private lastChange = 0;

  addContainer(name: string, key = name.slice(0, 3).toUpperCase()): Container {
    const id = randomUUID();
    // State ids derive from the key: `FER` and "In Progress" give `FER-in-progress`. Containers
    // with the same key would therefore have the same state ids.
    const states = GROUPS.map(([label, group]) => ({
      id: `${key}-${label.toLowerCase().replace(' ', '-')}`,
      name: label,
      color: '#5e6ad2',
      group,
    }));
    const container = { id, name, key, states };
    this.containers.push(container);
    return container;
  }

  addPart(container: Container, kind: Part['kind'], name: string): Part {
    // Counts over all containers and kinds: after a project and a cycle, a module gets 3.
    const number = this.parts.length + 1;
    const part = { id: randomUUID(), kind, name, number, containerId: container.id };
    this.parts.push(part);
    return part;
  }

  /** Unless told otherwise, the issue stands in the backlog. */
  addIssue(containerId: string, given: Partial<Issue> & { title: string }): Issue {
    const now = this.now();
    const numbers = [...this.issues.values()].flatMap((issue) =>
      issue.containerId === containerId ? [issue.number] : [],
    );
    // Numbers run per container, one above the highest in use: 1, 2 and 5 lead to 6, and an empty
    // container starts at 1. `given` is spread last, so it can replace any default, even the id or
    // the number.
    const issue: Issue = {
      id: randomUUID(),
      number: Math.max(0, ...numbers) + 1,
      containerId,
      description: null,
      stateId: this.state(containerId, 'Backlog').id,
      assigneeId: null,
      estimate: null,
      parentId: null,
      priority: 0,
      category: null,
      partIds: [],
      createdAt: now,
      updatedAt: now,
      archivedAt: null,
      isTrashed: false,
      ...given,
    };
    this.issues.set(issue.id, issue);
    return issue;
  }

  edit(id: string, changes: Partial<Issue>): Issue {
    const issue = this.issue(id);
    // Changes the stored issue in place. `changes` comes after the new time, so a caller can set
    // an `updatedAt` of its own.
    return Object.assign(issue, { updatedAt: this.now() }, changes);
  }

  moveTo(id: string, stateName: string): Issue {
    return this.edit(id, { stateId: this.state(this.issue(id).containerId, stateName).id });
  }

  archive(id: string, isTrashed = false): Issue {
    // The clock is read here first and again in `edit`, so `updatedAt` ends up later than
    // `archivedAt`.
    return this.edit(id, { archivedAt: this.now(), isTrashed });
  }

  delete(id: string): void {
    this.issues.delete(id);
  }

  issue(id: string): Issue {
    const issue = this.issues.get(id);
    if (!issue) throw new Error(`There is no issue ${id}`);
    return issue;
  }

  state(containerId: string, name: string): State {
    const container = this.containers.find(({ id }) => id === containerId);
    const state = container?.states.find((candidate) => candidate.name === name);
    if (!state) throw new Error(`There is no state ${name} in ${containerId}`);
    return state;
  }

  identifierOf({ containerId, number }: Issue): string {
    return `${this.containers.find(({ id }) => id === containerId)?.key}-${number}`;
  }

  private now(): string {
    // If the last change was at 1000 and the computer's clock still says 1000, this gives 1001.
    // After a quick series the times run slightly ahead until the real clock catches up.
    this.lastChange = Math.max(Date.now(), this.lastChange + 1);
    return new Date(this.lastChange).toISOString();
  }
}
