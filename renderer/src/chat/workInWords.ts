import type { ToolCall } from '../../../shared/types/unifiedMessage';
import { type Deed, deedOf, type LineCounts, sumOf } from './deeds';
import { testOutcome } from './testOutcome';
import { isOpenCall } from './transcript';

/** A stretch of a sentence; names stand out. */
export interface Piece {
  text: string;
  isName?: boolean;
}

export interface WorkInWords {
  pieces: readonly Piece[];
  /** Of what was changed. */
  lines?: LineCounts;
}

type DeedOf<Kind extends Deed['kind']> = Extract<Deed, { kind: Kind }>;

/** What came of some calls of one kind: "Edited sender.ts +38 −21". */
export function pastWork(allCalls: readonly ToolCall[]): WorkInWords {
  const calls = allCalls.filter((call) => !whyUndone(call));
  const last = allCalls.at(-1);
  if (last && calls.length === 0) {
    return { pieces: [{ text: `${whyUndone(last)}: ` }, ...presentWork(last).slice(1)] };
  }
  const deeds = calls.map(deedOf);
  const kind = workKind(deeds);
  const alike = deeds.filter((deed) => deed.kind === kind);
  const lastAlike = calls.findLast((_, index) => deeds[index]?.kind === kind);
  return {
    pieces: PAST[kind](alike as never, lastAlike?.result?.content ?? ''),
    lines: sumOf(alike.filter((deed) => deed.kind === 'change')),
  };
}

/** How Claude says that a person, a rule or its own mode has refused a call. */
const DENIED = /^(PreToolUse:\S+ hook error: |Permission (to use|for this) .*has been denied|Auto mode )/;

/** Why nothing came of a call, if so. A command or a search that fails has been done all the same. */
function whyUndone(call: ToolCall): string | undefined {
  if (isOpenCall(call)) return 'Not finished';
  if (!call.result?.isError) return undefined;
  const { content } = call.result;
  if (DENIED.test(content)) return 'Not allowed';
  if (content.startsWith("The user doesn't want to proceed")) return 'Not done';
  return ['change', 'commit'].includes(deedOf(call).kind) ? 'Did not work' : undefined;
}

/** What the calls were for; what was looked up on the way does not count. */
const workKind = (deeds: readonly Deed[]): Deed['kind'] =>
  deeds.find(({ kind }) => kind !== 'look')?.kind ?? 'look';

const PAST: { [Kind in Deed['kind']]: (deeds: DeedOf<Kind>[], output: string) => Piece[] } = {
  look: (deeds) => {
    const files = distinct(deeds.flatMap((deed) => deed.files));
    const searches = deeds.flatMap(({ searchedFor }) => searchedFor ?? []);
    const commands = deeds.flatMap(({ command }) => command ?? []);
    const pages = distinct(deeds.flatMap(({ page }) => page ?? []));
    return sentence([
      files.length > 0 && [{ text: 'Read ' }, ...named(files, 1, 'files')],
      pages.length > 0 && [{ text: 'Opened ' }, ...named(pages, 1, 'pages')],
      commands.length > 0 && [{ text: 'Ran ' }, ...named(distinct(commands).map(shorten), 1, 'commands')],
      searches.length === 1 && files.length + pages.length + commands.length === 0
        ? [{ text: 'Searched for ' }, { text: searches[0] ?? '', isName: true }]
        : searches.length > 0 && [{ text: `Searched ${times(searches.length)}` }],
    ]);
  },
  change: (deeds) => [
    { text: deeds.every(({ isNew }) => isNew) ? 'Wrote ' : 'Edited ' },
    ...named(distinct(deeds.flatMap(({ files }) => files)), 3, 'files'),
  ],
  run: (deeds, output) => {
    const commands = distinct(deeds.map(({ command }) => command));
    const repeated = commands.length === 1 && deeds.length > 1 ? ` ${times(deeds.length)}` : '';
    const outcome = testOutcome(output);
    return [
      { text: 'Ran ' },
      ...named(commands.map(shorten), 2, 'commands'),
      { text: repeated + (outcome ? `, ${outcome}` : '') },
    ];
  },
  commit: (deeds) => [
    { text: 'Committed ' },
    ...named(
      deeds.map(({ subject }) => subject || 'the changes'),
      1,
      'times',
    ),
  ],
  delegate: ([first, ...more], output) => {
    // Its end has a line of its own.
    const isInBackground = output.includes('Async agent launched');
    return more.length > 0
      ? [{ text: `${more.length + 1} helpers finished` }]
      : [
          { text: `${first?.helper} ${isInBackground ? 'began' : 'finished'} ` },
          { text: first?.task ?? '', isName: true },
        ];
  },
  ask: (deeds, output) => {
    // The agent reads each question with its answer: "Which one?"="The first", or the same as JSON.
    const answers = [...output.matchAll(/"[=:]"([^"]*)"/g)].map(([, answer]) => answer);
    return [
      { text: 'Asked ' },
      ...named(
        deeds.map(({ question }) => question),
        1,
        'questions',
      ),
      { text: answers.length > 0 ? ` ${answers.join(', ')}` : '' },
    ];
  },
  use: (deeds) => {
    const [{ tool, of } = { tool: '' }] = deeds;
    const isOne = deeds.every((deed) => deed.tool === tool);
    if (isOne && tool === 'Workflow') return [{ text: 'Set several agents to work' }]; // they are shown below
    return isOne
      ? [{ text: 'Used ' }, { text: tool, isName: true }, { text: of ? ` of ${of}` : '' }]
      : [{ text: `Used ${deeds.length} tools` }];
  },
  housekeeping: () => [{ text: 'Went through its steps' }],
};

/** What the agent does with this call right now: "Running pnpm test". */
export function presentWork(call: ToolCall): Piece[] {
  const deed = deedOf(call);
  switch (deed.kind) {
    case 'look':
      if (deed.command) return doing('Running', shorten(deed.command));
      return doing(
        deed.files[0] || deed.page ? 'Reading' : 'Searching for',
        deed.files[0] ?? deed.page ?? deed.searchedFor,
      );
    case 'change':
      return doing(deed.isNew ? 'Writing' : 'Editing', deed.files[0]);
    case 'run':
      return doing('Running', shorten(deed.command));
    case 'commit':
      return doing('Committing', deed.subject);
    case 'delegate': {
      const newest = call.childToolCalls?.at(-1);
      if (!newest) return [{ text: `${deed.helper} begins ` }, { text: deed.task, isName: true }];
      const [verb, ...rest] = presentWork(newest);
      return [
        { text: `${deed.helper} is ${verb?.text.charAt(0).toLowerCase()}${verb?.text.slice(1)}` },
        ...rest,
      ];
    }
    case 'ask':
      return doing('Asking', deed.question);
    case 'use':
      return doing('Using', deed.tool);
    case 'housekeeping':
      return [{ text: 'Going through its steps' }];
  }
}

const doing = (verb: string, what = ''): Piece[] => [{ text: `${verb} ` }, { text: what, isName: true }];

/** "a, b and c", or their number when there are more than `most`. */
function named(names: readonly string[], most: number, plural: string): Piece[] {
  if (names.length > most) return [{ text: `${names.length} ${plural}` }];
  return names.flatMap((text, index) => {
    const joint = index === 0 ? '' : index === names.length - 1 ? ' and ' : ', ';
    return [...(joint ? [{ text: joint }] : []), { text, isName: true }];
  });
}

/** Joined by commas, the first one with its capital letter. */
function sentence(parts: readonly (Piece[] | false)[]): Piece[] {
  return parts
    .filter((part) => part !== false)
    .flatMap(([first, ...rest], index) =>
      index === 0 || !first
        ? [...(first ? [first] : []), ...rest]
        : [{ ...first, text: `, ${first.text.charAt(0).toLowerCase()}${first.text.slice(1)}` }, ...rest],
    );
}

const WORDS = ['', 'once', 'twice', 'three times', 'four times'];
const times = (count: number): string => WORDS[count] ?? `${count} times`;

/** The beginning of a command. What came of it stands behind, and must not be pushed out of sight. */
function shorten(command: string): string {
  const [line = ''] = command.split('\n');
  return line.length > LONGEST_COMMAND ? `${line.slice(0, LONGEST_COMMAND)}…` : line;
}

const LONGEST_COMMAND = 60;

const distinct = (names: readonly string[]): string[] => [...new Set(names)];
