/** The sample project, by path. The demo's scripts read, edit and diff these files. */

const README = `# Acme Habits

A tiny habit-tracking service used to demo Halvoran.

## Structure

- \`src/server.ts\`: request entry point
- \`src/habits.ts\`: in-memory habit store and check-ins
- \`src/format.ts\`: display formatting
`;

/**
 * The test script only echoes, so "npm test" succeeds in the sample project without any package
 * installed.
 */
const MANIFEST = `{
  "name": "acme-habits",
  "version": "0.1.0",
  "private": true,
  "scripts": {
    "test": "echo ok"
  }
}
`;

/**
 * Ids are the length of the list plus one: the first habit gets 1, the second 2. They stay unique
 * because nothing here removes a habit. The list is handed out itself, not as a copy.
 */
const STORE = `export interface Habit {
  id: number;
  name: string;
  createdAt: string;
  /** Newest last. */
  checkIns: string[];
}

const habits: Habit[] = [];

export function addHabit(name: string): Habit {
  const habit = { id: habits.length + 1, name, createdAt: new Date().toISOString(), checkIns: [] };
  habits.push(habit);
  return habit;
}

export function checkIn(id: number): Habit | undefined {
  const habit = habits.find((candidate) => candidate.id === id);
  habit?.checkIns.push(new Date().toISOString());
  return habit;
}

export function listHabits(): Habit[] {
  return habits;
}
`;

/**
 * The doubled backslash leaves a plain \n escape in the written file. For "/habits/3/check-in" the
 * split puts "3" at index 2, and an id that is not in the store answers "not found".
 */
const REQUEST_HANDLER = `import { formatHabit } from './format';
import { addHabit, checkIn, listHabits } from './habits';

export function handleRequest(method: string, path: string, body?: string): string {
  if (method === 'GET') return listHabits().map(formatHabit).join('\\n');
  if (method === 'POST' && path === '/habits' && body) return formatHabit(addHabit(body));
  if (method === 'POST' && path.startsWith('/habits/') && path.endsWith('/check-in')) {
    const habit = checkIn(Number(path.split('/')[2]));
    return habit ? formatHabit(habit) : 'not found';
  }
  return 'unsupported';
}
`;

const FORMATTER = `import type { Habit } from './habits';

export function formatHabit(habit: Habit): string {
  return \`#\${habit.id} \${habit.name}\`;
}
`;

/**
 * These paths are the keys of SEED_FILES and the targets of SAMPLE_CHANGES, so the seed of a
 * changed file can be looked up by its path.
 */
export const REQUEST_HANDLER_FILE = 'src/server.ts';
export const STORE_FILE = 'src/habits.ts';
export const FORMATTER_FILE = 'src/format.ts';

export const SEED_FILES: Readonly<Record<string, string>> = {
  'README.md': README,
  'package.json': MANIFEST,
  [REQUEST_HANDLER_FILE]: REQUEST_HANDLER,
  [STORE_FILE]: STORE,
  [FORMATTER_FILE]: FORMATTER,
};

/**
 * The whole file after the change, not a patch. Habit 3 reads "#3 Read" without check-ins, "#3
 * Read (1 check-in)" after one and "#3 Read (2 check-ins)" after two.
 */
const UPGRADED_FORMATTER = `import type { Habit } from './habits';

export function formatHabit(habit: Habit): string {
  const label = \`#\${habit.id} \${habit.name}\`;
  const count = habit.checkIns.length;
  if (count === 0) return label;
  return \`\${label} (\${count} \${count === 1 ? 'check-in' : 'check-ins'})\`;
}
`;

/**
 * Derived from the seed by its exact wording: replace returns the text unchanged when it finds no
 * match, so an edit to REQUEST_HANDLER must keep both phrases or change them here too. The added
 * function sorts a copy, because listHabits returns the store's own array and sorting that would
 * reorder the habits for good.
 */
const SORTING_REQUEST_HANDLER = REQUEST_HANDLER.replace(
  'return listHabits().map(formatHabit)',
  'return sortByName(listHabits()).map(formatHabit)',
)
  .concat(`
function sortByName(habits: Habit[]): Habit[] {
  return [...habits].sort((a, b) => a.name.localeCompare(b.name));
}
`)
  .replace(
    'import { addHabit, checkIn, listHabits }',
    'import { addHabit, checkIn, type Habit, listHabits }',
  );

interface SampleChange {
  file: string;
  /**
   * Full text of the file once the change is made. It must differ from the seed, since that
   * difference is how the sprint tells that a change was made already.
   */
  after: string;
  /** What the agent thinks, plans and tells. */
  thought: string;
  intent: string;
  result: string;
  /**
   * Also a key: the sprint gives a task this change when the task's title is exactly this text.
   */
  commitMessage: string;
}

/** What chats do to the sample project, whatever they are asked for: one turn each. */
export const SAMPLE_CHANGES: readonly SampleChange[] = [
  {
    file: FORMATTER_FILE,
    after: UPGRADED_FORMATTER,
    thought: 'The list shows names only. The check-ins are in the store already.',
    intent: 'I will let the list show how often each habit was checked in.',
    result: 'a habit with check-ins now reads like `#3 Read (2 check-ins)`.',
    commitMessage: 'Show how often a habit was checked in',
  },
  {
    file: REQUEST_HANDLER_FILE,
    after: SORTING_REQUEST_HANDLER,
    thought: 'The habits stand in the order in which they were added.',
    intent: 'I will sort the list by name.',
    result: 'the list is in alphabetical order now.',
    commitMessage: 'Sort the habits by name',
  },
];
