/*
 * Feeds hand-written `ps` output and small process tables to the parsers and the tree walk, and
 * decodes the query meant for Windows. No process is started or listed, so the results are the
 * same on each platform. The inputs lean towards damaged lines, because one bad line must not
 * spoil its neighbours.
 */
import { expect, test } from 'vitest';
import {
  collectDescendantPids,
  collectProcessTree,
  parseEtime,
  parseProcessTable,
  parsePsOutput,
  parsePsOutputWithCpuMem,
} from './processTable';
import { windowsProcessTableCommand } from './winProcessTable';

// For example, `1-02:15:33` is 86,400 + 7,200 + 900 + 33 = 94,533. Days need an hours field beside
// them, and hours have at most two digits, hence null for `1-02:15` and `100:00:00`.
test.each([
  ['05:30', 330],
  ['00:01', 1],
  ['01:02:15', 3735],
  ['23:59:59', 86_399],
  ['1-02:15:33', 94_533],
  ['10-00:00:00', 864_000],
  ['  05:30  ', 330],
  ['garbage', null],
  ['', null],
  ['1:2:3:4', null],
  ['60:00', null],
  ['05:60', null],
  ['-05:30', null],
  ['1-02:15', null],
  ['100:00:00', null],
])('an age of "%s" is %s seconds', (raw, seconds) => {
  expect(parseEtime(raw)).toBe(seconds);
});

test('odd lines cost nothing but themselves', () => {
  expect(parseProcessTable('    1     0\n  501   1\n0 0\n7 1 sh\n-3 1\n\n')).toEqual([
    { pid: 1, ppid: 0 },
    { pid: 501, ppid: 1 },
  ]);
  // The gap before the command is dropped, but spaces within and after it are kept. `8 1` has no
  // command and is skipped.
  expect(parsePsOutput('    1     0 /sbin/launchd\n\ngarbage\n8 1\n9 1   node  a b \n')).toEqual([
    { pid: 1, ppid: 0, command: '/sbin/launchd' },
    { pid: 9, ppid: 1, command: 'node  a b ' },
  ]);
});

test('a figure that cannot be read is unknown, and a shifted line is left out', () => {
  // In 502 each figure has permitted characters but no readable value, so the row stays with
  // nulls. In 503 an age lands in the memory column, and in 504 a path lands in the age column, so
  // both rows go.
  const lines = [
    '  501   1  12.5  0.3    01:02:15 node server.js',
    '  502   1     -  0,3       05:99 node old.js',
    '  503   1   0.1 05:30    /bin/sh -c make all', // pmem was left out
    '  504   1   0.1  0.2    /bin/sh -c make all', // etime was left out
  ];
  expect(parsePsOutputWithCpuMem(lines.join('\n'))).toEqual([
    { pid: 501, ppid: 1, pcpu: 12.5, pmem: 0.3, etimeSeconds: 3735, command: 'node server.js' },
    { pid: 502, ppid: 1, pcpu: null, pmem: null, etimeSeconds: null, command: 'node old.js' },
  ]);
});

test('descendants come level by level, never from process 1, and a loop ends', () => {
  const rows = (...pairs: [pid: number, ppid: number][]) => pairs.map(([pid, ppid]) => ({ pid, ppid }));
  const table = rows([1, 0], [500, 1], [503, 502], [501, 500], [502, 501], [504, 500], [999, 1]);
  // 501 and 504 are children of 500 and keep their table order; 502 and 503 follow one level
  // deeper each, although the row of 503 comes first.
  expect(collectDescendantPids(500, table)).toEqual([501, 504, 502, 503]);
  expect(collectDescendantPids(1, table)).toEqual([]);
  expect(collectDescendantPids(10, rows([10, 11], [11, 10]))).toEqual([11]);
  // 502 has no row and still counts as a root, while 1 is dropped.
  expect([...collectProcessTree([100, 1, 502], rows([101, 100], [102, 101]))]).toEqual([100, 502, 101, 102]);
});

test('Windows is asked with one query that prints the same lines', () => {
  const { command, args } = windowsProcessTableCommand('pid-ppid');
  expect(command).toBe('C:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe');
  expect(args.slice(0, -1)).toEqual(['-NoLogo', '-NoProfile', '-NonInteractive', '-EncodedCommand']);
  // PowerShell expects an encoded command as Base64 over UTF-16LE, so the test has to undo both.
  const query = Buffer.from(args.at(-1)!, 'base64').toString('utf16le');
  expect(query).toContain('"$($p.ProcessId) $($p.ParentProcessId)"\n');
});
