/*
 * Checks that a move hands out new numbers only to the sessions whose number changes.
 */
import { expect, test } from 'vitest';
import { placesAfter } from './railGroups';

const kept = (places: Record<string, number>) =>
  Object.entries(places).map(([id, displayOrder]) => ({ id, displayOrder }));

// With tea and herbs both at 0, herbs moves first and keeps 0, and tea needs at least 0 + 1, so
// only tea changes.
test.each([
  ['up', { tea: 2, herbs: 5, beds: 9 }, 'beds', 'tea', { beds: 2, tea: 5, herbs: 9 }],
  ['down', { tea: 2, herbs: 5, beds: 9 }, 'tea', 'herbs', { herbs: 2, tea: 5 }],
  ['among places that are all the same', { tea: 0, herbs: 0 }, 'herbs', 'tea', { tea: 1 }],
  ['to where it is', { tea: 2, herbs: 5 }, 'tea', 'tea', {}],
])(
  'a session that is kept on top goes %s, and takes no other place than theirs',
  (_, before, id, to, changed) => {
    expect(placesAfter(kept(before), id, to)).toEqual(kept(changed));
  },
);
