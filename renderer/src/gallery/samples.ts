/*
 * Holds the made-up data that the gallery's components and scenes are fed with. The asks carry
 * their own `reply` functions, so answering one runs a promise here and reaches no server.
 * `SampleDesk` offers both lists of asks to one desk, and `place` ties an ask to the screen that
 * shows it. Times are counted back from the moment this module loads, while the session rows carry
 * theirs as finished text.
 */
import type { Ask, AskAnswer } from '../asks/ask';

const MINUTE_MS = 60_000;
/**
 * Read once, so that all sample times share one base and `minutesAgo` gives the same result at
 * every render.
 */
const now = Date.now();
/**
 * Three minutes give `now - 180000`. A negative number lies ahead of the load: -0.1 gives `now +
 * 6000`, six seconds later.
 */
export const minutesAgo = (minutes: number): number => now - minutes * MINUTE_MS;

/** Answers that the application takes, refuses, or is still thinking about. */
const taken = () => new Promise((resolve) => setTimeout(resolve, 300));
/**
 * A function and not a ready promise: the rejection must arise when someone answers. Made at load,
 * it would be reported as unhandled before anyone had a chance to catch it.
 */
const refused = () => Promise.reject(new Error('This question was answered on another computer.'));

/**
 * `label` names the choice and `given` words it once made, as in Allow and Allowed. `more` is
 * spread last, so a `label` or `given` in it would win over the first two arguments.
 */
const answer = (label: string, given: string, more: Partial<AskAnswer> = {}): AskAnswer => ({
  label,
  given,
  ...more,
});

/**
 * The asks `migrate` and `long` share this one array, so a change made to it in place would show
 * in both. Two answers read Denied once given; only the last of them takes words along.
 */
const allowOrDeny = [
  answer('Allow', 'Allowed', { isConsent: true }),
  answer('Deny', 'Denied'),
  answer('Deny and say why', 'Denied', { words: 'open' }),
];

/**
 * Two asks below use this item, which puts both on the screen `session:sign-webhook-retries`. A
 * scene has to use the same item for them to appear in its conversation.
 */
export const SESSION = 'sign-webhook-retries';

/**
 * An `id` must stay unique across this list and `oddAsks`, since both go to the same desk and the
 * conversation uses it as React key. `legend` is the one whose reply is refused, for showing what
 * a failed answer looks like; the others are taken after 300 ms.
 */
export const asks: readonly Ask[] = [
  {
    id: 'migrate',
    place: { view: 'session', item: SESSION },
    title: 'Sign webhook retries',
    asker: 'Claude',
    question: 'Run a command that changes the database?',
    subject: 'pnpm prisma migrate dev --name webhook_retry_time',
    since: minutesAgo(0),
    answers: allowOrDeny,
    reply: taken,
  },
  {
    id: 'header',
    place: { view: 'session', item: SESSION },
    title: 'Sign webhook retries',
    asker: 'Claude',
    question: 'How long should receivers accept the old header?',
    about: 'Two partners still read it.',
    since: minutesAgo(-0.1),
    answers: [
      answer('30 days', '30 days'),
      answer('Until version 5', 'Until version 5'),
      answer('Drop it now', 'Drop it now'),
      answer('Write an answer', 'Answered', { words: 'open' }),
    ],
    reply: taken,
  },
  {
    id: 'legend',
    place: { view: 'session', item: 'seat-map' },
    title: 'Seat map on small screens',
    asker: 'Codex',
    question: 'Collapse the legend, or scroll it?',
    since: minutesAgo(3),
    answers: [answer('Collapse', 'Collapse'), answer('Scroll', 'Scroll')],
    reply: refused,
  },
  {
    id: 'plan',
    place: { view: 'run', item: 'offline-tickets' },
    title: 'Offline tickets',
    asker: 'Planner run',
    question: 'Is the plan right?',
    about: 'Approving accepts 1 open risk',
    since: minutesAgo(12),
    answers: [
      answer('Approve', 'Approved'),
      answer('Ask for changes', 'Asked for changes', { words: 'open' }),
      answer('Reject the plan', 'Rejected'),
    ],
    reply: taken,
  },
];

/** The asks that the screens of the sample application do not have, one for each way to answer. */
export const oddAsks: readonly Ask[] = [
  {
    id: 'several',
    place: { view: 'gallery', item: 'several' },
    title: 'Notices',
    asker: 'Claude',
    question: 'Which languages does the notice need?',
    since: minutesAgo(5),
    isMultiple: true,
    answers: [answer('Norwegian', 'Norwegian'), answer('English', 'English'), answer('German', 'German')],
    reply: taken,
  },
  {
    id: 'secret',
    place: { view: 'gallery', item: 'secret' },
    title: 'Payments',
    asker: 'Codex',
    question: 'What is the key of the test account?',
    about: 'It goes to the agent and is kept nowhere.',
    since: minutesAgo(6),
    answers: [answer('Type the key', 'Given', { words: 'secret' }), answer('Go on without', 'Without a key')],
    reply: taken,
  },
  {
    id: 'explained',
    place: { view: 'gallery', item: 'explained' },
    title: 'Refunds',
    asker: 'Claude',
    question: 'Where should the total be rounded?',
    since: minutesAgo(7),
    answers: [
      answer('Once, at the end', 'At the end', { about: 'As the till does. A group loses nothing.' }),
      answer('For each ticket', 'For each ticket', {
        about: 'As it is now. A group of seven loses up to 3 cents.',
      }),
    ],
    reply: taken,
  },
  {
    id: 'long',
    place: { view: 'gallery', item: 'long' },
    title: 'Seed data for the demo',
    asker: 'Claude',
    question: 'Run this script?',
    subject: Array.from({ length: 8 }, (_, line) => `pnpm seed --harbour ${line + 1} --sailings 40`).join(
      '\n',
    ),
    since: minutesAgo(8),
    answers: allowOrDeny,
    reply: taken,
  },
];

/**
 * `meta` is text for the eye alone: a duration, changed lines or a day, depending on the row. It
 * cannot be sorted or counted on, and nothing here makes it advance.
 */
export interface SampleSession {
  id: string;
  title: string;
  about?: string;
  state: 'run' | 'new' | 'idle';
  meta: string;
}

/**
 * Every row has the state `run` and an `about` line that says what is going on, with the time
 * spent so far as `meta`.
 */
export const running: readonly SampleSession[] = [
  {
    id: 'refunds',
    title: 'Refunds for group bookings',
    about: 'Claude · editing refunds/group.ts',
    state: 'run',
    meta: '6 min',
  },
  {
    id: 'timetable',
    title: 'Speed up the timetable query',
    about: 'Codex · running tests, 214 of 380',
    state: 'run',
    meta: '11 min',
  },
  {
    id: 'notices',
    title: 'Sprint: harbour notices',
    about: '3 of 5 lanes merged',
    state: 'run',
    meta: '48 min',
  },
  {
    id: 'dates',
    title: 'Replace the date library',
    about: 'pi · reading src/calendar',
    state: 'run',
    meta: '2 min',
  },
];

/**
 * Two states are mixed here: the `new` rows show changed lines as `meta`, the `idle` ones how long
 * ago they were. None has an `about`, so these rows also show the case without that line.
 */
export const idle: readonly SampleSession[] = [
  { id: 'mail', title: 'Double confirmation mail', state: 'new', meta: '+48 −12' },
  { id: 'errors', title: 'Translate the error pages', state: 'new', meta: '+210 −96' },
  { id: 'events', title: 'Try server-sent events', state: 'idle', meta: '2 h' },
  { id: 'seed', title: 'Seed data for the demo', state: 'idle', meta: 'yesterday' },
];

/**
 * One entry carries `disabledBecause`, which gives the gallery a choice that cannot be taken along
 * with the reason for it.
 */
export const agents = [
  { id: 'claude', label: 'Claude' },
  { id: 'codex', label: 'Codex' },
  { id: 'omp', label: 'OMP', disabledBecause: 'It was not found on this computer.' },
] as const;

/**
 * `as const` keeps each `id` a literal type. The conversation's dock derives the type of its state
 * from these, so renaming the one it starts with fails the type check there.
 */
export const models = [
  { id: 'opus', label: 'Opus' },
  { id: 'sonnet', label: 'Sonnet' },
] as const;

/**
 * The dock starts with `high`, which therefore has to remain among these.
 */
export const efforts = [
  { id: 'medium', label: 'Medium' },
  { id: 'high', label: 'High' },
] as const;

/**
 * Only one entry has an `about`, so a menu fed with this list shows choices with and without an
 * explanation side by side.
 */
export const permissions = [
  { id: 'ask', label: 'Ask first' },
  { id: 'edits', label: 'Accept edits', about: 'Commands still ask.' },
  { id: 'auto', label: 'Auto' },
] as const;
