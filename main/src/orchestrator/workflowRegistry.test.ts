/*
 * Drives `WorkflowRegistry` against a migrated database, so the SQL, the column defaults and the
 * transactions take part. The tests start from `registryWithWorkflows`, which seeds the built-ins,
 * adds a custom workflow to project 1 and replaces two rotation hooks with mocks. Those mocks
 * serve to count the notifications and to make them fail, which shows whether a write is rolled
 * back. The table at the end pins the wording of the refusals.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { WorkflowDefinition } from '../../../shared/types/workflows';
import { insertRow, migratedDatabase, recordingLogger, temporaryFolder } from '../../../test/builders';
import { buildBuiltInWorkflows } from './builtInWorkflows';
import { WorkflowRegistry } from './workflowRegistry';
import { NO_ROTATIONS } from './workflowStore';

/**
 * The phase id 'only' tells this definition from a built-in one when a test looks at the first
 * phase that a workflow runs.
 */
const own: WorkflowDefinition = {
  id: 'own',
  phases: [
    { id: 'only', label: 'Only', color: '#000000', steps: [{ id: 'one', name: 'One', agent: 'context' }] },
  ],
};

/** The built-in workflows, two projects, and a workflow of the user's own in the first. */
function registryWithWorkflows() {
  const db = migratedDatabase();
  for (const id of [1, 2]) insertRow(db, 'projects', { id, name: `Project ${id}`, path: `/${id}` });
  // Two hooks are mocks, so that a test can count their calls or let them throw; the others come
  // from `NO_ROTATIONS`.
  const rotations = {
    ...NO_ROTATIONS,
    reconcileRotationExperiment: vi.fn(),
    reconcileRotationExperimentsForWorkflow: vi.fn(),
  };
  const registry = new WorkflowRegistry(db, recordingLogger(), {}, rotations);
  registry.ensureGlobalBuiltIns(buildBuiltInWorkflows());
  const custom = registry.createCustom({ projectId: 1, name: 'Mine', specJson: JSON.stringify(own) }).id;
  // The run id follows from the workflow id, so a second run of the same workflow needs another
  // `id` in `more`.
  const addRun = (workflow_id: string, more = {}) =>
    insertRow(db, 'workflow_runs', { id: `run of ${workflow_id}`, workflow_id, project_id: 1, ...more });
  // `pluck` makes the statement answer the bare `spec_json` values instead of row objects.
  const revisionsOf = (id: string) =>
    db.prepare('SELECT spec_json FROM workflow_revisions WHERE workflow_id = ?').pluck().all(id);
  return { db, registry, rotations, custom, addRun, revisionsOf };
}

test('a project lists the workflows that all share, and its own', () => {
  const { db, registry, custom } = registryWithWorkflows();
  registry.ensureQuickWorkflow(1);
  insertRow(db, 'workflows', { id: 'wf-global-brainstorm', name: 'brainstorm' }); // an earlier release had it
  const shared = ['planner', 'sprint', 'compound', 'ship', 'verify-setup', 'launch'].map(
    (name) => `wf-global-${name}`,
  );
  // The quick workflow of project 1 and the leftover 'brainstorm' row exist in the table, yet
  // neither may show up in these lists.
  expect(registry.listByProject(2).map((workflow) => workflow.id)).toEqual(shared);
  expect(registry.listByProject(1).map((workflow) => workflow.id)).toEqual([...shared, custom]);

  registry.archiveWorkflow(custom);
  expect(registry.listByProject(1, false).map((workflow) => workflow.id)).toEqual(shared);
  // Archived workflows are included unless the second argument says otherwise: six shared ones and
  // the archived custom one make seven.
  expect(registry.listByProject(1)).toHaveLength(7);
  registry.unarchiveWorkflow(custom);
  expect(registry.getById(custom)?.archived_at).toBeNull();
});

test('seeding again follows the documents and keeps what the user set', () => {
  const { registry } = registryWithWorkflows();
  // The definition and the runtime mix are set before the next seeding, and `set` keeps the whole
  // row for comparison.
  registry.updateSpec('wf-global-planner', own);
  registry.setRuntimeMix('wf-global-planner', 'codex');
  const set = registry.getById('wf-global-planner');

  const path = join(temporaryFolder(), 'planner.md');
  const seedWith = (frontMatter: string) => {
    // The last line of the body looks like a declaration, but it lies below the front matter and
    // must not decide the mode.
    writeFileSync(path, `---\n${frontMatter}\n---\nPlan.\npermission_mode: auto`);
    registry.ensureGlobalBuiltIns([{ name: 'planner', path }]);
    return registry.getById('wf-global-planner');
  };
  // Comparing the whole row proves that seeding again touches no column but the path and the
  // permission mode.
  expect(seedWith('permission_mode: dontAsk')).toEqual({
    ...set,
    workflow_path: path,
    permission_mode: 'dontAsk',
  });
  // Modes are matched by exact case: 'Auto' is not one, so the seed falls back to 'default' and
  // also replaces the 'dontAsk' from before.
  expect(seedWith('permission_mode: Auto')?.permission_mode).toBe('default');

  // With a project id the seed gets a row of its own, 'wf-1-planner'. The insert does not name the
  // definition or the level, so both come from the column defaults and not from the edited global
  // row.
  registry.seed(1, [{ name: 'planner', path }]);
  expect(registry.getById('wf-1-planner')).toMatchObject({
    project_id: 1,
    spec_json: '{}',
    tuning_level: 'standard',
  });
});

test('an edit parks a workflow on its own definition, and a reset leads back', () => {
  const { registry, revisionsOf } = registryWithWorkflows();
  const id = 'wf-global-sprint';
  // Pairs the stored level with the first phase that really runs: 'only' comes from `own`, 'plan'
  // from the built-in sprint.
  const now = () => [registry.getById(id)?.tuning_level, registry.getEffectiveDefinition(id)?.phases[0]?.id];

  registry.setTuningLevel(id, 'thorough');
  registry.updateSpec(id, own);
  expect(now()).toEqual(['custom', 'only']);
  // A reset from 'custom' lands on 'standard', not on the 'thorough' that was set before the edit.
  // The second reset has nothing left to undo, and the history holds two revisions after all these
  // calls.
  registry.resetSpec(id);
  registry.resetSpec(id);
  expect(now()).toEqual(['standard', 'plan']);
  expect(revisionsOf(id)).toHaveLength(2);

  registry.updateSpec(id, own);
  // Choosing a level after an edit leaves 'custom', so the reset that follows has to keep
  // 'efficient' instead of falling back to 'standard'.
  registry.setTuningLevel(id, 'efficient');
  registry.resetSpec(id);
  expect(now()).toEqual(['efficient', 'plan']);
  // An explicit override goes before the stored level.
  expect([
    registry.resolveEffectiveTuningLevel(id),
    registry.resolveEffectiveTuningLevel(id, 'thorough'),
  ]).toEqual(['efficient', 'thorough']);
});

test('a variant begins as a draft with what its workflow runs, and the experiments hear of every change', () => {
  const { registry, rotations, custom, addRun } = registryWithWorkflows();
  const variant = registry.createVariantFromCurrent('wf-global-sprint', 'Lean', 'efficient');
  expect(variant).toMatchObject({ status: 'draft', weight: 1, tuning_level: 'efficient' });
  // The search text has no spaces because the definition is stored as compact JSON; the step must
  // be absent at the 'efficient' level.
  expect(variant.spec_json).not.toContain('"id":"write-tests"');
  expect(registry.createVariantFromCurrent(custom, 'Copy').tuning_level).toBeNull();

  registry.setVariantStatus(variant.id, 'active');
  registry.updateVariant(variant.id, { weight: 3, model: 'opus', agentRuntime: 'codex-sdk' });
  // Null clears the model, while the weight and the runtime, which the patch leaves out, stay as
  // they were. Giving a variant its own label again does not count as a duplicate.
  registry.updateVariant(variant.id, { model: null, label: 'Lean' });
  expect(registry.getVariantById(variant.id)).toMatchObject({
    weight: 3,
    model: null,
    agent_runtime: 'codex-sdk',
  });

  registry.setVariantArchived(variant.id, true);
  expect(registry.listVariants('wf-global-sprint')).toEqual([]);
  // Archiving is kept apart from the status, so an archived variant still reads 'active'.
  expect(registry.listVariants('wf-global-sprint', { includeArchived: true })[0]?.status).toBe('active');

  addRun('wf-global-sprint', { variant_id: variant.id });
  expect(() => registry.deleteVariant(variant.id)).toThrow(
    `WorkflowRegistry.deleteVariant: variant ${variant.id} has run history (1 run(s)); retire it instead of deleting`,
  );
  // The four calls are the status change, the two updates and the archiving. Creating the draft
  // and the refused delete add none.
  expect(rotations.reconcileRotationExperiment).toHaveBeenCalledTimes(4);
  expect(rotations.reconcileRotationExperiment).toHaveBeenCalledWith(
    expect.anything(),
    'wf-global-sprint',
    'efficient',
  );
});

test('a change that its experiments cannot follow is not made', () => {
  const { registry, rotations } = registryWithWorkflows();
  const { id } = registry.createVariantFromCurrent('wf-global-sprint', 'Lean');
  const fail = () => {
    throw new Error('disk full');
  };
  // Both hooks throw from here on, so the three operations below fail whichever of them they call.
  rotations.reconcileRotationExperiment.mockImplementation(fail);
  rotations.reconcileRotationExperimentsForWorkflow.mockImplementation(fail);
  expect(() => registry.setVariantStatus(id, 'active')).toThrow('disk full');
  expect(() => registry.deleteVariant(id)).toThrow('disk full');
  expect(() => registry.setBaselineRotation('wf-global-sprint', { inRotation: false, weight: 4 })).toThrow(
    'disk full',
  );
  // The values from before show that the write and the notification share one transaction: the
  // error undoes the change.
  expect(registry.getVariantById(id)?.status).toBe('draft');
  expect(registry.getBaselineRotation('wf-global-sprint')).toEqual({ inRotation: true, weight: 1 });

  registry.setBaselineRotation('unknown', {}); // says nothing, so it asks nothing
  // Takes the failure off the hook that `setBaselineRotation` calls; the other one still throws
  // but is not needed any more.
  rotations.reconcileRotationExperimentsForWorkflow.mockReset();
  registry.setBaselineRotation('wf-global-sprint', { inRotation: false });
  expect(registry.getBaselineRotation('wf-global-sprint')).toEqual({ inRotation: false, weight: 1 });
});

test('a workflow without runs goes with everything that hangs on it', () => {
  const { registry, custom, addRun, revisionsOf } = registryWithWorkflows();
  // The variant and the revision give the deletion something to take along; the three lookups
  // below must then come back empty.
  const { id } = registry.createVariantFromCurrent(custom, 'Copy');
  registry.recordRevision(custom, '{}');
  registry.deleteWorkflow(custom);
  expect([registry.getById(custom), registry.getVariantById(id), revisionsOf(custom)]).toEqual([
    null,
    null,
    [],
  ]);

  // The document does not exist, which seeding tolerates by taking the 'default' mode, so the row
  // is there for the run to point to.
  registry.seed(1, [{ name: 'planner', path: '/none' }]);
  addRun('wf-1-planner');
  expect(() => registry.deleteWorkflow('wf-1-planner')).toThrow(
    'WorkflowRegistry.deleteWorkflow: workflow wf-1-planner has run history (1 run(s)); refusing to delete',
  );
});

// RPC routers and the page go by these words.
test.each<[string, (registry: WorkflowRegistry, custom: string) => unknown]>([
  [
    "setRuntimeMix: invalid runtime mix 'gemini' for workflow x",
    (r) => r.setRuntimeMix('x', 'gemini' as never),
  ],
  ['setRuntimeMix: workflow x not found', (r) => r.setRuntimeMix('x', 'codex')],
  [
    'is not a built-in flow, so it has no runtime mix to route',
    (r, custom) => r.setRuntimeMix(custom, 'codex'),
  ],
  ['resetSpec: workflow x not found', (r) => r.resetSpec('x')],
  ['resetSpec: cannot reset a custom workflow to default (', (r, custom) => r.resetSpec(custom)],
  ['updateSpec: workflow x not found', (r) => r.updateSpec('x', own)],
  [
    'setTuningLevel: workflow wf-global-ship has no definition',
    (r) => r.setTuningLevel('wf-global-ship', 'custom'),
  ],
  [
    'is not a built-in flow, so it has no tuning levels',
    (r, custom) => r.setTuningLevel(custom, 'efficient'),
  ],
  [
    'createCustom: The name "sprint" is reserved',
    (r) => r.createCustom({ projectId: null, name: 'sprint', specJson: '{}' }),
  ],
  ['setVariantStatus: variant x not found', (r) => r.setVariantStatus('x', 'active')],
  ['archiveVariant: variant x not found', (r) => r.setVariantArchived('x', true)],
  ['unarchiveVariant: variant x not found', (r) => r.setVariantArchived('x', false)],
  ['deleteVariant: variant x not found', (r) => r.deleteVariant('x')],
  ['updateVariant: variant x not found', (r) => r.updateVariant('x', {})],
  ['createVariantFromCurrent: workflow x not found', (r) => r.createVariantFromCurrent('x', 'A')],
  [
    'createVariantFromCurrent: a variant needs a label',
    (r, custom) => r.createVariantFromCurrent(custom, ' '),
  ],
  [
    "a variant called 'A' already exists",
    (r, custom) => ['A', 'A'].map((label) => r.createVariantFromCurrent(custom, label)),
  ],
  ['has no tuning levels', (r, custom) => r.createVariantFromCurrent(custom, 'A', 'efficient')],
  ['quick sessions have no steps', (r) => r.createVariantFromCurrent(r.ensureQuickWorkflow(1), 'A')],
  [
    'setBaselineRotation: weight must be a non-negative integer',
    (r) => r.setBaselineRotation('x', { weight: 1.5 }),
  ],
  ['setBaselineRotation: workflow x not found', (r) => r.setBaselineRotation('x', { inRotation: false })],
  ['archiveWorkflow: workflow x not found', (r) => r.archiveWorkflow('x')],
  [
    "archiveWorkflow: 'planner' is a reserved built-in and cannot be archived",
    (r) => r.archiveWorkflow('wf-global-planner'),
  ],
  [
    "unarchiveWorkflow: 'planner' is a reserved built-in and cannot be unarchived",
    (r) => r.unarchiveWorkflow('wf-global-planner'),
  ],
  ['deleteWorkflow: workflow x not found', (r) => r.deleteWorkflow('x')],
  [
    "deleteWorkflow: '__quick__' is a reserved built-in and cannot be deleted",
    (r) => r.deleteWorkflow(r.ensureQuickWorkflow(1)),
  ],
])('refused with "%s"', (message, act) => {
  // The registry is built anew for each row, and the custom id is handed to `act` because it is
  // not known when the table is written. `toThrow` with a string looks for a part of the message,
  // so a row may give just a fragment.
  const { registry, custom } = registryWithWorkflows();
  expect(() => act(registry, custom)).toThrow(message);
});
