/*
 * Tests how the text of a critique is read into blocking entries, findings and the fate of prior
 * entries, and how entry ids are normalized and counted. One sample text serves both the parsing
 * and the search for the highest number.
 */
import { expect, test } from 'vitest';
import { maxAdversarialId, normalizeAdversarialId, parseAdversarialReviewDoc } from './adversarialReviewDoc';

/**
 * Varies the form on purpose: heading levels, dashes, upper and lower case, and fields on one line
 * or on several.
 */
const REVIEW = `
## Result
### Blocking
#### AR-1 — Spend screen has no way back
**Severity:** blocker   **Area:** prototype
**What:** no **Home** affordance.
**Why it matters:** people get lost.
**Fix (proposed):** add one.
### Notes
##### ar 12 – lowercase and en dash
**severity:** MAJOR
### FINDINGS
#### AR-5
**Severity:** minor **Area:** spec **Fix:** rewrite it
#### AR-6 - Unclear
**Severity:** hm
### Prior entries
- AR-11 (minor) — resolved
- AR-7 (Major, spec) — superseded by AR-12: folded in
- AR-8 — still open — the button is there, the way back is not
- AR-9 — mostly fixed
None of the others.
`;

// The strict comparison also demands that missing fields are absent and not undefined. AR-5 has no
// title and takes its id instead, AR-6 has an unknown severity and counts as major, and AR-9 is
// left out because its status is none of the known ones.
test('a critique gives its entries and what became of the earlier ones', () => {
  expect(parseAdversarialReviewDoc(REVIEW)).toStrictEqual({
    blocking: [
      {
        id: 'AR-1',
        title: 'Spend screen has no way back',
        severity: 'blocker',
        area: 'prototype',
        what: 'no **Home** affordance.',
        why: 'people get lost.',
        fix: 'add one.',
      },
      { id: 'AR-12', title: 'lowercase and en dash', severity: 'major' },
    ],
    findings: [
      { id: 'AR-5', title: 'AR-5', severity: 'minor', area: 'spec', fix: 'rewrite it' },
      { id: 'AR-6', title: 'Unclear', severity: 'major' },
    ],
    prior: [
      { id: 'AR-11', status: 'resolved', previousSeverity: 'minor' },
      { id: 'AR-7', status: 'superseded', previousSeverity: 'major', ref: 'AR-12', note: 'folded in' },
      { id: 'AR-8', status: 'still-open', note: 'the button is there, the way back is not' },
    ],
  });
});

test('a critique without entries is empty', () => {
  const empty = { blocking: [], findings: [], prior: [] };
  for (const text of [null, '', 'Looks good.', '## Blocking\nNone.\n## Prior entries\nNone.'])
    expect(parseAdversarialReviewDoc(text)).toEqual(empty);
});

test('the highest number counts wherever it is named, and only as an entry', () => {
  expect(maxAdversarialId(REVIEW)).toBe(12);
  // Here 'year 2026', 'linear 4' and 'similar 3' each hold the letters "ar" before a number, but
  // inside a word, so none of them counts.
  expect(maxAdversarialId('In year 2026, a linear 4-step flow with similar 3 screens')).toBe(0);
  expect([
    maxAdversarialId(undefined),
    normalizeAdversarialId(' ar 12 '),
    normalizeAdversarialId('x'),
  ]).toEqual([0, 'AR-12', 'x']);
});
