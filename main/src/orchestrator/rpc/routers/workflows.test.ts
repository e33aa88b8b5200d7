/*
 * Runs the workflow and variant routers against a real WorkflowRegistry on a migrated database, so
 * schemas, error codes and stored rows are tested together. Each test builds its own set with
 * workflowsOfProject, whose two callers share one context: what one router writes, the other
 * reads. Tests that use a shipped workflow call list first, because that call puts those workflows
 * into the database. The table at the end gives each refused request with its expected code.
 */
import { expect, test } from 'vitest';
import { HALVORAN_WORKFLOW_NAMES } from '../../../../../shared/types/workflows';
import { insertRow, migratedDatabase, recordingLogger } from '../../../../../test/builders';
import { WorkflowRegistry } from '../../workflowRegistry';
import { createContext } from '../context';
import { variantsRouter } from './variants';
import { workflowsRouter } from './workflows';

/**
 * The smallest definition used here, with one phase and one step. Tests compare it whole after
 * saving, so every field must survive being stored as text and read back.
 */
const ONE_STEP = {
  id: 'own',
  phases: [
    {
      id: 'plan',
      label: 'Plan',
      color: '#3b6dd6',
      steps: [
        { id: 'context', name: 'Get context', agent: 'idea-extractor', mcps: ['filesystem'], retries: 0 },
      ],
    },
  ],
};

/**
 * Ids of shipped workflows are 'wf-global-' and the name. This one can be found only after list
 * has run once on the database.
 */
const PLANNER = 'wf-global-planner';

/**
 * The database is returned as well, so that a case can insert rows for which the routers have no
 * call.
 */
function workflowsOfProject() {
  const db = migratedDatabase();
  insertRow(db, 'projects', { id: 42, name: 'Shop', path: '/shop' });
  const context = createContext({ workflowRegistry: new WorkflowRegistry(db, recordingLogger()) });
  const workflows = workflowsRouter.createCaller(context);
  return { db, workflows, variants: variantsRouter.createCaller(context) };
}

test('a project lists each workflow that ships once, and its own unless they are archived', async () => {
  const { workflows } = workflowsOfProject();
  // The list is read twice on purpose: the second reading must not add the shipped workflows
  // again.
  await workflows.list({ projectId: 42 });
  const shipped = HALVORAN_WORKFLOW_NAMES.map((name) => ({
    id: `wf-global-${name}`,
    name,
    project_id: null,
  }));
  // For arrays toMatchObject also compares length and order, so a workflow listed twice would fail
  // here.
  expect(await workflows.list({ projectId: 42 })).toMatchObject(shipped);

  const own = await workflows.createCustom({ projectId: 42, name: 'Fast fixes', definition: ONE_STEP });
  expect(await workflows.getDefinition({ workflowId: own.id })).toEqual(ONE_STEP);
  await workflows.setArchived({ workflowId: own.id, archived: true });
  // Archived workflows are hidden only by an explicit false. The next line leaves the field out
  // and gets the archived one too, hence one more.
  expect(await workflows.list({ projectId: 42, includeArchived: false })).toHaveLength(shipped.length);
  expect(await workflows.list({ projectId: 42 })).toHaveLength(shipped.length + 1);
  await workflows.delete({ workflowId: own.id });
  expect(await workflows.list({ projectId: 42 })).toHaveLength(shipped.length);
});

test('a shipped workflow runs what was saved, then again what it came with', async () => {
  const { workflows } = workflowsOfProject();
  await workflows.list({ projectId: 42 });
  // Read before anything is saved, to have something to compare with after the reset.
  const shipped = await workflows.getDefinition({ workflowId: PLANNER });
  expect(await workflows.updateSpec({ workflowId: PLANNER, definition: ONE_STEP })).toEqual({ ok: true });
  expect(await workflows.getDefinition({ workflowId: PLANNER })).toEqual(ONE_STEP);

  await workflows.setTuningLevel({ workflowId: PLANNER, tuningLevel: 'efficient' });
  await workflows.setRuntimeMix({ workflowId: PLANNER, runtimeMix: 'codex-primary' });
  expect(await workflows.get({ workflowId: PLANNER })).toMatchObject({
    tuning_level: 'efficient',
    runtime_mix: 'codex-primary',
  });
  // The level is moved once more before the reset, so the final comparison shows that resetSpec
  // leads back to the first definition from 'custom' as well.
  await workflows.setTuningLevel({ workflowId: PLANNER, tuningLevel: 'custom' });
  await workflows.resetSpec({ workflowId: PLANNER });
  expect(await workflows.getDefinition({ workflowId: PLANNER })).toEqual(shipped);
});

test('a variant keeps what is not changed, and leaves a choice to the launch again', async () => {
  const { workflows, variants } = workflowsOfProject();
  await workflows.list({ projectId: 42 });
  const variant = await variants.create({ workflowId: PLANNER, label: 'challenger' });
  expect(variant).toMatchObject({ status: 'draft', label: 'challenger' });
  // A new variant starts with a copy of the definition its workflow has at that moment.
  expect(JSON.parse(variant.spec_json)).toEqual(await workflows.getDefinition({ workflowId: PLANNER }));
  const variantId = variant.id;
  // Reads without includeArchived, so an archived variant is missing and the result is undefined.
  const listed = async () => (await variants.list({ workflowId: PLANNER }))[0];

  const agentOverrides = { context: { model: 'haiku' } };
  await variants.update({ variantId, weight: 3, model: 'opus', definition: ONE_STEP, agentOverrides });
  // An explicit undefined counts like an absent field: the model stays 'opus' and the weight stays
  // 3.
  await variants.update({ variantId, model: undefined, agentRuntime: 'codex-sdk' });
  expect(await listed()).toMatchObject({ weight: 3, model: 'opus', agent_runtime: 'codex-sdk' });
  // Null, unlike undefined, clears the stored value.
  await variants.update({ variantId, agentOverrides: null, agentRuntime: null });
  expect(await listed()).toMatchObject({ agent_overrides_json: null, agent_runtime: null });
  // The definition was sent only in the first update and has outlasted the two after it.
  expect(JSON.parse((await listed())?.spec_json ?? '')).toEqual(ONE_STEP);

  await variants.setStatus({ variantId, status: 'active' });
  await variants.setArchived({ variantId, archived: true });
  expect(await listed()).toBeUndefined();
  await variants.setArchived({ variantId, archived: false });
  // Archiving leaves the status alone, so the variant comes back 'active' and not as a draft.
  expect(await listed()).toMatchObject({ status: 'active', archived_at: null });
  // Only the weight is sent; inRotation is true without having been set.
  await variants.setBaselineRotation({ workflowId: PLANNER, weight: 2 });
  expect(await variants.getBaselineRotation({ workflowId: PLANNER })).toEqual({
    inRotation: true,
    weight: 2,
  });
  await variants.delete({ variantId });
  expect(await listed()).toBeUndefined();
});

/**
 * What each case below receives: the callers, the database and the id of a variant that exists
 * already.
 */
type Callers = ReturnType<typeof workflowsOfProject> & { variantId: string };
/**
 * Built from copies, because emptying the steps of ONE_STEP itself would spoil the other tests.
 */
const withoutSteps = { ...ONE_STEP, phases: [{ ...ONE_STEP.phases[0]!, steps: [] }] };

// Each row holds the words for the title, the expected code and the call that must be refused.
test.each<[string, string, (callers: Callers) => Promise<unknown>]>([
  ['a workflow that is gone', 'NOT_FOUND', ({ workflows }) => workflows.get({ workflowId: 'gone' })],
  ['its definition', 'NOT_FOUND', ({ workflows }) => workflows.getDefinition({ workflowId: 'gone' })],
  ['a variant that is gone', 'NOT_FOUND', ({ variants }) => variants.delete({ variantId: 'gone' })],
  [
    'a variant that has run',
    'CONFLICT',
    ({ db, variants, variantId }) => {
      // One run that names the variant is enough to turn the deletion into a conflict.
      insertRow(db, 'workflow_runs', {
        id: 'run',
        workflow_id: PLANNER,
        project_id: 42,
        variant_id: variantId,
      });
      return variants.delete({ variantId });
    },
  ],
  [
    'a second variant of one name',
    'CONFLICT',
    ({ variants }) => variants.create({ workflowId: PLANNER, label: 'challenger' }),
  ],
  [
    'a phase without steps',
    'BAD_REQUEST',
    ({ workflows }) => workflows.updateSpec({ workflowId: PLANNER, definition: withoutSteps }),
  ],
  [
    'the name of a workflow that ships',
    'BAD_REQUEST',
    ({ workflows }) => workflows.createCustom({ projectId: 42, name: ' sprint ', definition: ONE_STEP }),
  ],
  [
    'archiving a workflow that ships',
    'BAD_REQUEST',
    ({ workflows }) => workflows.setArchived({ workflowId: PLANNER, archived: true }),
  ],
  [
    'a program without workflows',
    'PRECONDITION_FAILED',
    () => workflowsRouter.createCaller(createContext()).list({ projectId: 42 }),
  ],
])('refuses %s', async (_, code, call) => {
  // Every case gets its own set, so the inserted run cannot disturb another case.
  const callers = workflowsOfProject();
  await callers.workflows.list({ projectId: 42 });
  // This variant also takes the label 'challenger', which the case of the second variant then
  // tries to use again.
  const { id } = await callers.variants.create({ workflowId: PLANNER, label: 'challenger' });
  await expect(call({ ...callers, variantId: id })).rejects.toMatchObject({ code });
});
