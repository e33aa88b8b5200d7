/*
 * Pins the exact texts in which decisions and advice are stored, comparing whole results with
 * literal strings. Gate decisions and verdict maps travel in the same kind of resolution string,
 * so some cases check that a reader answers null to what belongs to another. The section cases
 * feed one write into the next, which shows that repeating it changes nothing.
 */
import { expect, test } from 'vitest';
import {
  composeGateResolution,
  type GateResolution,
  parseDesignVerdictMap,
  parseGateResolution,
  parseIdeaVerdictMap,
  parseResolutionKind,
  readMarkdownSection,
  serializeIdeaVerdictMap,
  upsertMarkdownSection,
} from './reviews';

// Verdict and modifier come back in lower case, while the note keeps its case and inner line
// break. "approved" fails because only a bracket, a colon or the end may follow the verdict.
test.each<[stored: unknown, decision: GateResolution | null]>([
  ['approve', { verdict: 'approve' }],
  ['approve[NO-FINDINGS]', { verdict: 'approve', modifier: 'no-findings' }],
  [' Revise[ ]:  only AR-2\nmatters  ', { verdict: 'revise', note: 'only AR-2\nmatters' }],
  ['approve[no-findings]: ship it', { verdict: 'approve', modifier: 'no-findings', note: 'ship it' }],
  ['approved', null],
  ['please revise this', null],
  ['idea-verdicts:{"IDEA-1":"approve"}', null],
  [null, null],
])('%j as a decision at a gate', (stored, decision) => {
  expect(parseGateResolution(stored)).toEqual(decision);
});

// A blank part goes together with its brackets or colon, so a note of two spaces leaves plain
// "reject".
test.each<[GateResolution, stored: string]>([
  [{ verdict: 'reject', note: '  ' }, 'reject'],
  [{ verdict: 'revise', modifier: ' ', note: ' shorter ' }, 'revise: shorter'],
  [{ verdict: 'approve', modifier: 'no-findings' }, 'approve[no-findings]'],
])('%j is stored as "%s"', (decision, stored) => {
  expect(composeGateResolution(decision)).toBe(stored);
});

test('the verdicts on a batch keep what is valid and never mix ideas with designs', () => {
  const verdicts = { 'IDEA-1': 'approve', 'IDEA-2': 'deny' } as const;
  const stored = serializeIdeaVerdictMap(verdicts);
  expect(parseIdeaVerdictMap(stored)).toEqual(verdicts);
  expect(parseDesignVerdictMap(stored)).toBeNull();
  expect(parseIdeaVerdictMap('idea-verdicts:{"IDEA-1":"approve","IDEA-2":"maybe"}')).toEqual({
    'IDEA-1': 'approve',
  });
  // In the last text the only entry is filtered out, and an empty map counts as null, not as {}.
  for (const damaged of ['', '{', '[]', 'null', '{"IDEA-2":"maybe"}'])
    expect(parseIdeaVerdictMap(`idea-verdicts:${damaged}`)).toBeNull();
});

test('a resolution tells how a finding ended', () => {
  // Prefixes are case-sensitive, so "Fixed: no" is "other".
  const kinds = ['promoted:tsk_1', 'fixed:', 'triaged: later', 'Fixed: no', null].map(parseResolutionKind);
  expect(kinds).toEqual(['promoted', 'fixed', 'triaged', 'other', null]);
});

const HEADING = 'Supervisor recommendation';

test('advice is written once, where it stands', () => {
  const gate = '# Gate\n\nLook.\n\n## Supervisor recommendation ##\n\nOld\n\n## Files\n\na.ts\n';
  const doubled = `${gate}\n## Supervisor recommendation\n\nOlder still\n`;
  // The first section is replaced in place and the second dropped; the deeper "### Why" does not
  // end a section.
  const advised = upsertMarkdownSection(doubled, HEADING, '\nApprove.\n\n### Why\nTests pass.\n');
  expect(advised).toBe(
    '# Gate\n\nLook.\n\n## Supervisor recommendation\n\nApprove.\n\n### Why\nTests pass.\n\n## Files\n\na.ts\n',
  );
  expect(upsertMarkdownSection(advised, HEADING, 'Approve.\n\n### Why\nTests pass.')).toBe(advised);
  expect(readMarkdownSection(advised, HEADING)).toBe('Approve.\n\n### Why\nTests pass.');
});

test('a heading in a code block is no section', () => {
  const quoted = 'Write:\n```\n## Supervisor recommendation\nno\n```';
  expect(readMarkdownSection(quoted, HEADING)).toBeNull();
  expect(upsertMarkdownSection(quoted, HEADING, 'Yes')).toBe(
    `${quoted}\n\n## Supervisor recommendation\n\nYes\n`,
  );
  expect(upsertMarkdownSection(null, HEADING, 'Yes')).toBe('## Supervisor recommendation\n\nYes\n');
  // An empty section reads as '', a missing one as null.
  expect(readMarkdownSection('## Supervisor recommendation', HEADING)).toBe('');
  expect(readMarkdownSection(null, HEADING)).toBeNull();
});
