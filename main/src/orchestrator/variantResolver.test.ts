/*
 * Makes draws predictable by handing the resolver a fixed number in place of a random one, over a
 * migrated database with two workflows. The cases cover the draw by weight, what may enter it, and
 * launches that name a variant or the baseline. The running experiment is faked with an id made
 * from its arguments, which shows the workflow and level that were asked about.
 */
import { expect, test } from 'vitest';
import { insertRow, migratedDatabase } from '../../../test/builders';
import { VariantResolver } from './variantResolver';
import { NO_ROTATIONS } from './workflowStore';

/** "flow" with its variants in the order in which they are drawn; the workflow itself comes last. */
function resolver(random: number, variants: Record<string, object>, flow = {}) {
  const db = migratedDatabase();
  insertRow(db, 'projects', { id: 1, name: 'Project', path: '/1' });
  insertRow(db, 'workflows', { id: 'flow', name: 'sprint', ...flow });
  insertRow(db, 'workflows', { id: 'other', name: 'ship' });
  // Of a and b, b is inserted first and dated 2026-01-01, then a with 2026-01-02, so the newer one
  // is drawn first.
  for (const [id, more] of Object.entries(variants).toReversed()) {
    insertRow(db, 'workflow_variants', {
      id,
      workflow_id: 'flow',
      label: id,
      status: 'active',
      tuning_level: 'standard',
      created_at: `2026-01-0${Object.keys(variants).length - Object.keys(variants).indexOf(id)}`,
      ...more,
    });
  }
  return new VariantResolver(db, () => random, {
    ...NO_ROTATIONS,
    getRunningRotationExperiment: (_, workflowId, level) => ({ id: `${workflowId} at ${level}` }),
  });
}

// a and the workflow itself weigh 1 each and b weighs 2, so the total is 4: 0.24 draws 0.96 and
// stays in a, 0.25 draws exactly 1 and goes to b, 0.75 draws 3 and reaches the workflow.
test.each([
  [0, 'a'],
  [0.24, 'a'],
  [0.25, 'b'], // a draw that meets a border belongs to the next one
  [0.74, 'b'],
  [0.75, null],
])('a draw of %d gives %s', (random, variantId) => {
  const drawn = resolver(random, { a: {}, b: { weight: 2 } }).resolveForLaunch('flow', 'standard');
  expect(drawn.variant?.variantId ?? null).toBe(variantId);
  expect(drawn).toMatchObject({ source: 'rotation', rotationExperimentId: 'flow at standard' });
});

test('only active variants of the level with a weight are drawn', () => {
  // Each of these fails the draw at level standard for one reason of its own; a variant without a
  // level does not stand in for every level.
  const variants = {
    draft: { status: 'draft' },
    paused: { status: 'paused' },
    archived: { archived_at: '2026-01-01' },
    light: { weight: 0 },
    lean: { tuning_level: 'efficient' },
    free: { tuning_level: null },
  };
  const none = { variant: null, source: 'none', rotationExperimentId: null };
  const alone = resolver(0, variants, { baseline_in_rotation: 0 });
  expect(alone.resolveForLaunch('flow', 'standard')).toEqual(none);
  expect(alone.resolveForLaunch('flow', 'efficient').variant?.variantId).toBe('lean');
  // Here the workflow itself is still in rotation and is the only candidate, so the variant is
  // null though a draw took place.
  expect(resolver(0, variants).resolveForLaunch('flow', 'standard')).toMatchObject({
    variant: null,
    source: 'rotation',
  });
  expect(resolver(0, {}, { name: '__quick__' }).resolveForLaunch('flow', null)).toEqual(none);
});

test('a launch may ask for any variant of its workflow, or for none', () => {
  const variants = resolver(0, { old: { status: 'retired', spec_json: '{"a":1}', model: 'opus' }, live: {} });
  expect(variants.resolveForLaunch('flow', 'standard', 'old')).toMatchObject({
    variant: { variantId: 'old', specJson: '{"a":1}', model: 'opus', agentProvider: null },
    source: 'pin',
    rotationExperimentId: null,
  });
  expect(variants.resolveForLaunch('flow', 'standard', null, { baseline: true })).toEqual({
    variant: null,
    source: 'baseline',
    rotationExperimentId: null,
  });
  // A variant of another workflow and one that does not exist both throw; neither falls back to a
  // draw.
  expect(() => variants.resolveForLaunch('other', 'standard', 'old')).toThrow('belongs to workflow flow');
  expect(() => variants.resolveForLaunch('flow', 'standard', 'gone')).toThrow('variant gone not found');
});
