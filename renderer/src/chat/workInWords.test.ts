/*
 * Checks the sentences that pastWork and presentWork make of tool calls. Small builders fill in a
 * finished call, so that a row states just the input and output it is about. The table pairs a
 * sentence with the calls that should lead to it and runs them through pastWork; the last test
 * asks presentWork about calls one at a time. Both compare plain strings, in which inText has put
 * asterisks around the names.
 */
import { expect, test } from 'vitest';
import type { ToolCall } from '../../../shared/types/unifiedMessage';
import { type Piece, pastWork, presentWork } from './workInWords';

/**
 * Spreads `more` last, so it can replace the status and the result, even with undefined, as the
 * row for an unfinished call does. The id is the name, so two calls of one tool share an id here.
 */
const call = (
  name: string,
  input: Record<string, unknown>,
  content = '',
  more?: Partial<ToolCall>,
): ToolCall => ({
  id: name,
  name,
  input,
  status: 'success',
  result: { content, isError: false },
  ...more,
});
const run = (command: string, output = '') => call('Bash', { command }, output);
const read = (file_path: string) => call('Read', { file_path });
const edit = (file_path: string, old_string: string, new_string: string) =>
  call('Edit', { file_path, old_string, new_string });

/**
 * The empty content given to `call` is replaced by the result in `more`. It is isError that makes
 * pastWork ask why nothing came of the call.
 */
const failed = (name: string, input: Record<string, unknown>, content: string) =>
  call(name, input, '', { status: 'error', result: { content, isError: true } });
/**
 * Its output begins the way a refusal by a hook does, which pastWork knows by pattern. Alone it
 * yields "Not allowed"; next to a call that ran it is dropped from the sentence.
 */
const denied = failed('Bash', { command: 'rm tea.txt' }, 'PreToolUse:Bash hook error: It is mine.');

const inText = (pieces: readonly Piece[]) =>
  pieces.map(({ text, isName }) => (isName ? `*${text}*` : text)).join('');

// The sentence is also the title of its test. Counts add up over the edits: x, y, z turned into x,
// w, v, z is +2 −1, and "one" put in place of nothing makes it +3 −1, while the file that was just
// read goes unmentioned. In the bracketed format, PUT 1.=3 with two lines is +2 −3, CUT 2.=2 is −1
// and PUT >4 with one line is +1, so +3 −4 in all. The "---" and "+++" headers of a diff are not
// counted. Of repeated commands, the last output decides the outcome.
test.each<[string, ToolCall[]]>([
  ['Read *sender.ts*', [read('/w/src/sender.ts'), read('/w/src/sender.ts')]],
  [
    'Read 2 files, ran 2 commands, searched once',
    [read('a'), read('b'), run('git log'), run('ls | wc -l'), call('Grep', { pattern: 'x' })],
  ],
  ['Searched for *retry*', [call('Grep', { pattern: 'retry' })]],
  [
    'Edited *a.ts* and *b.ts* +3 −1',
    [edit('a.ts', 'x\ny\nz', 'x\nw\nv\nz'), read('c.ts'), edit('b.ts', '', 'one')],
  ],
  ['Edited *a.ts* +1 −2', [edit('a.ts', 'a\nb\nc\nd\ne', 'b\nc\nd\nf')]],
  ['Edited 4 files', ['a', 'b', 'c', 'd'].map((file) => edit(file, '', ''))],
  [
    'Edited *x.rs* +1 −2',
    [call('Edit', { changes: [{ path: 'src/x.rs', diff: '--- a\n+++ b\n-1\n-2\n+3\n 4' }] })],
  ],
  [
    'Wrote *tea.txt* +2 −0',
    [call('Edit', { changes: [{ path: '/w/tea.txt', kind: { type: 'add' }, diff: 'green\nblack\n' }] })],
  ],
  [
    'Edited *a.ts* and *b.ts* +3 −4',
    [call('edit', { input: '[src/a.ts#12AB]\nPUT 1.=3:\n+x\n+y\n[b.ts#34CD]\nCUT 2.=2\nPUT >4:\n+z' })],
  ],
  ['Edited *a.ts* +1 −1', [call('edit', { path: 'a.ts', edits: [{ oldText: 'x\ny', newText: 'x\nz' }] })]],
  ['Wrote *new.ts* +2 −0', [call('Write', { file_path: 'new.ts', content: 'a\nb\n' })]],
  ['Ran *pnpm db:seed*', [run('cd /w && pnpm db:seed')]],
  [
    'Ran *pnpm test* twice, 31 of 31 pass',
    [
      run('pnpm test', 'Tests  1 failed (31)'),
      run('pnpm test', ' Test Files  3 passed (3)\n      \u001b[1mTests\u001b[0m  31 passed (31)'),
    ],
  ],
  ['Ran *pytest*, 1 of 22 fails', [run('pytest', '==== 1 failed, 21 passed in 0.4s ====')]],
  ['Ran *cargo test*, 5 of 5 pass', [run('cargo test', 'test result: ok. 5 passed; 0 failed; 0 ignored')]],
  ['Ran *make > log*', [run('make > log')]],
  ['Committed *Remove the table*', [run('git add -A && git commit -m "Remove the table"')]],
  ['Committed *Sign it*', [run('git commit -m "$(cat <<\'EOF\'\nSign it\n\nWhy.\nEOF\n)"')]],
  [
    'A helper finished *Count the files*',
    [call('Agent', { subagent_type: 'general-purpose', description: 'Count the files' })],
  ],
  [
    'A helper began *Count the files*',
    [
      call(
        'Agent',
        { subagent_type: 'general-purpose', description: 'Count the files' },
        '[{"type":"text","text":"Async agent launched successfully. (This tool result is internal metadata)"}]',
      ),
    ],
  ],
  ['Used *create issue* of linear', [call('mcp__linear__create_issue', {})]],
  ['Used *report finding*', [call('mcp__halvoran__halvoran_report_finding', {})]],
  ['Used *report finding*', [call('halvoran_report_finding', {})]],
  ['Set several agents to work', [call('Workflow', {})]],
  ['Not allowed: *rm tea.txt*', [denied]],
  [
    'Not allowed: *rm b*',
    [
      failed(
        'Bash',
        { command: 'rm b' },
        "Permission to use Bash has been denied because of don't ask mode.",
      ),
    ],
  ],
  ['Did not work: *a.ts*', [failed('Edit', { file_path: 'a.ts' }, 'String not found')]],
  ['Ran *make*', [failed('Bash', { command: 'make' }, 'exit 2')]],
  ['Ran *make > log*', [denied, run('make > log')]],
  ['Not finished: *make*', [call('bash', { command: 'make' }, '', { status: 'pending', result: undefined })]],
])('%s', (sentence, calls) => {
  const { pieces, lines } = pastWork(calls);
  // With nothing added or removed the suffix is left out, as for the four empty edits; otherwise a
  // zero side is written too, as in "+2 −0". The minus is the typographic sign, not a hyphen, and
  // has to match the one in the rows.
  const counts = lines && lines.added + lines.removed > 0 ? ` +${lines.added} −${lines.removed}` : '';
  expect(inText(pieces) + counts).toBe(sentence);
});

test('what a helper does is told as it does it', () => {
  // The order matters: the last child call is taken as the newest, so the read before it must not
  // show up.
  const childToolCalls = [read('a.ts'), call('Write', { file_path: 'retry.test.ts', content: '' })];
  const delegated = call('Task', { subagent_type: 'halvoran-test-writer', description: 'Test it' }, '', {
    childToolCalls,
  });
  // The child alone gives "Writing" and the file name; the helper goes in front and the verb loses
  // its capital letter.
  expect(inText(presentWork(delegated))).toBe('Test writer is writing *retry.test.ts*');
  expect(inText(presentWork(run('pnpm test refunds')))).toBe('Running *pnpm test refunds*');
});
