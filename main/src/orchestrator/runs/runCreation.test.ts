/*
 * Creates runs through `WorkflowRegistry` in a migrated database and compares the stored rows, or
 * the refusal, with what is expected. A `Launch` describes a case: part of it shapes the database
 * and the settings, the rest is what the caller asks for. `launcher` uses the first part and
 * `create` the second, so the same object goes to both. The tables cover which source wins for a
 * value and which launches are refused; the other tests cover frozen definitions, restarts, draws
 * and pins.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { materializeForLevel, materializeForLevelAndMix, type TuningLevel } from '../../../../shared/tuning';
import { isMixedProviderOrchestratedError } from '../../../../shared/types/executionModel';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import { insertRow, migratedDatabase, recordingLogger } from '../../../../test/builders';
import { computeSpecHash, resolveRunFrozenSpec } from '../specHash';
import { WorkflowRegistry } from '../workflowRegistry';
import { NO_ROTATIONS } from '../workflowStore';
import type { RunCreationSettings, RunOptions } from './runCreation';

/**
 * For the cases about pi and OMP. With no settings at all OMP counts as disabled, as one of the
 * refusals below shows.
 */
const allProviders = () => ({ claude: true, codex: true, omp: true, pi: true });

interface Launch {
  settings?: RunCreationSettings;
  /** Columns of the launched workflow, which is the built-in sprint unless it says otherwise. */
  workflow?: Record<string, unknown>;
  /**
   * A plain string rather than one of the known values, so that a case can ask for something that
   * does not exist, such as `pty`.
   */
  substrate?: string;
  permissionMode?: string;
  options?: RunOptions;
}

/**
 * Builds a new database on each call, so the runs and revisions of one case never count in
 * another. The columns of `workflow` come after the defaults and replace them: a chat is the same
 * row with the name `__quick__`.
 */
function launcher({ settings = {}, workflow = {} }: Launch) {
  const db = migratedDatabase();
  insertRow(db, 'projects', { id: 1, name: 'Project', path: '/1' });
  insertRow(db, 'workflows', { id: 'flow', name: 'sprint', ...workflow });
  const registry = new WorkflowRegistry(db, recordingLogger(), settings, {
    ...NO_ROTATIONS,
    // Answers with its own arguments as a sentence. The stored `rotation_experiment_id` then tells
    // which arm and level `createRun` passed on.
    revalidateRotationAttribution: (_db, _workflowId, level, id, arm) => `${id} for ${arm} at ${level}`,
  });
  // The project comes before `options`, so a case can take it away again: `projectId: undefined`
  // overwrites the 1, and as the workflow row names no project either, the run is refused.
  const create = ({ substrate, permissionMode, options }: Launch) =>
    registry.createRun('flow', substrate, 'session', permissionMode, { projectId: 1, ...options }).runId;
  // `pluck` returns the bare number instead of a row. The table name is put into the text because
  // SQL cannot bind one as a parameter.
  const count = (table: string) => db.prepare(`SELECT COUNT(*) FROM ${table}`).pluck().get();
  return { db, registry, create, count };
}

/**
 * Looks at the stored row, since `create` hands back nothing but the id.
 */
function rowOf(launch: Launch) {
  const { create, registry } = launcher(launch);
  return registry.getRunById(create(launch));
}

// Title, launch and the columns that matter to the case; columns it leaves out are not checked.
// `eval_enabled` has three outcomes: an efficient level alone stores 0, the same level with an
// explicit wish stores 1, and a variant on a workflow at that level stores null, which leaves the
// question open.
test.each<[string, Launch, Record<string, unknown>]>([
  [
    'nothing chosen',
    {},
    {
      substrate: 'sdk',
      agent_provider: 'claude',
      agent_runtime: 'claude-sdk',
      execution_model: 'orchestrated',
      model: null,
      permission_mode_snapshot: 'default',
    },
  ],
  [
    'the settings',
    {
      settings: {
        getDefaultSubstrate: () => 'sdk',
        // Differs from the general default, so a sprint that asked the getter for chats would show
        // up as `interactive`.
        getQuickSessionDefaultSubstrate: () => 'interactive',
        getDefaultExecutionModel: () => 'programmatic',
        getDefaultAgentPermissionMode: () => 'auto',
      },
    },
    { substrate: 'sdk', execution_model: 'programmatic', permission_mode_snapshot: 'auto' },
  ],
  [
    'the settings for chats',
    {
      workflow: { name: '__quick__' },
      settings: {
        getDefaultSubstrate: () => 'sdk',
        getQuickSessionDefaultSubstrate: () => 'interactive',
        // Says programmatic, and the chat is orchestrated all the same, with neither a level nor a
        // mix.
        getDefaultExecutionModel: () => 'programmatic',
      },
    },
    {
      substrate: 'interactive',
      agent_runtime: 'claude-interactive',
      execution_model: 'orchestrated',
      tuning_level: null,
      runtime_mix: null,
    },
  ],
  [
    'its workflow over the settings',
    { workflow: { permission_mode: 'dontAsk' }, settings: { getDefaultAgentPermissionMode: () => 'auto' } },
    { permission_mode_snapshot: 'dontAsk' },
  ],
  [
    'the launch over both',
    { workflow: { permission_mode: 'dontAsk' }, permissionMode: 'acceptEdits' },
    { permission_mode_snapshot: 'acceptEdits' },
  ],
  [
    'a terminal, which cannot be driven',
    { substrate: 'interactive', options: { requestedExecutionModel: 'programmatic' } },
    { substrate: 'interactive', agent_runtime: 'claude-interactive', execution_model: 'orchestrated' },
  ],
  [
    'a forced substrate',
    { substrate: 'sdk', settings: { getForcedSubstrate: () => 'interactive' } },
    { substrate: 'interactive' },
  ],
  [
    'words that mean nothing',
    {
      substrate: 'pty',
      permissionMode: 'yes',
      options: { requestedExecutionModel: 'fast', requestedAgentProvider: 'llama' },
    },
    {
      substrate: 'sdk',
      permission_mode_snapshot: 'default',
      execution_model: 'orchestrated',
      agent_provider: 'claude',
    },
  ],
  [
    'Claude switched off',
    { settings: { getAgentProviderAccess: () => ({ claude: false, codex: true }) } },
    { agent_provider: 'codex', agent_runtime: 'codex-sdk' },
  ],
  [
    'a variant for Codex',
    {
      options: {
        variantAgentProvider: 'codex',
        variantAgentRuntime: 'codex-sdk',
        variantModel: 'gpt-5.2-codex',
      },
    },
    { agent_provider: 'codex', agent_runtime: 'codex-sdk', model: 'gpt-5.2-codex', substrate: 'sdk' },
  ],
  [
    'a launch for Claude over it',
    {
      options: {
        requestedAgentProvider: 'claude',
        variantAgentRuntime: 'codex-sdk',
        variantModel: 'gpt-5.2-codex',
      },
    },
    { agent_provider: 'claude', agent_runtime: 'claude-sdk', model: null },
  ],
  [
    'pi, step by step',
    {
      substrate: 'interactive',
      settings: { getAgentProviderAccess: allProviders },
      options: { requestedAgentProvider: 'pi', requestedExecutionModel: 'programmatic' },
    },
    { agent_provider: 'pi', agent_runtime: 'pi-sdk', substrate: 'sdk', execution_model: 'programmatic' },
  ],
  [
    'the demo',
    {
      substrate: 'interactive',
      settings: { isDemoMode: () => true, getAgentProviderAccess: () => ({ claude: false, codex: false }) },
      options: {
        requestedAgentRuntime: 'codex-sdk',
        requestedModel: 'gpt-5.5',
        requestedExecutionModel: 'programmatic',
      },
    },
    {
      ...{ substrate: 'sdk', execution_model: 'orchestrated' },
      ...{ agent_provider: 'claude', agent_runtime: 'claude-sdk', model: null },
    },
  ],
  [
    'an efficient level',
    { workflow: { tuning_level: 'efficient' } },
    { eval_enabled: 0, tuning_level: 'efficient' },
  ],
  [
    'an efficient level and a wish for grades',
    { options: { tuningLevel: 'efficient', requestedEvalEnabled: true } },
    { eval_enabled: 1, tuning_level: 'efficient' },
  ],
  [
    'a variant at an efficient level',
    { workflow: { tuning_level: 'efficient' }, options: { variantId: 'v', variantSpecJson: '{}' } },
    { eval_enabled: null, spec_hash: computeSpecHash('{}') },
  ],
  [
    'a project that is looked at',
    {
      settings: { getVisualVerifyConfig: () => ({ enabled: false, defaultType: 'mobile-flow' }) },
      options: { projectVerifyConfig: { enabled: true } },
    },
    { verify_enabled: 1, verify_type: 'mobile-flow', verify_chain: '["agent"]' },
  ],
  [
    'steps on two providers',
    { workflow: { runtime_mix: 'claude-primary' } },
    { runtime_mix: 'claude-primary', execution_model: 'programmatic', agent_provider: 'claude' },
  ],
  [
    'Codex alone for the whole run',
    { options: { requestedAgentProvider: 'codex' } },
    { agent_provider: 'codex', runtime_mix: 'claude', execution_model: 'orchestrated' },
  ],
])('a run with %s', (_, launch, row) => {
  // Every case must also come out queued and in its session. `row` is spread last, so a case could
  // state otherwise.
  expect(rowOf(launch)).toMatchObject({ status: 'queued', session_id: 'session', ...row });
});

test('the environment decides where no setting does', () => {
  // Registered before the first stub, so the environment is restored even when an expectation
  // fails.
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('HALVORAN_EXECUTION_MODEL', 'programmatic');
  expect(rowOf({})?.execution_model).toBe('programmatic');
  // The first variable stays set, so the next expectation shows that an interactive substrate wins
  // over a wish for programmatic that is still there.
  vi.stubEnv('HALVORAN_SUBSTRATE', 'interactive');
  expect(rowOf({})).toMatchObject({ substrate: 'interactive', execution_model: 'orchestrated' });
  // Both variables still apply here, and yet the setting decides the substrate.
  expect(rowOf({ settings: { getDefaultSubstrate: () => 'sdk' } })?.substrate).toBe('sdk');
});

test('a run keeps the text that it began with, and equal texts are kept once', () => {
  const { db, registry, create, count } = launcher({});
  // What a launch without any choice comes to: the sprint with an empty slot, at the standard
  // level.
  const text = materializeForLevel('sprint', '{}', 'standard');
  const first = create({});
  create({});
  // Two runs and one row: the second launch has the same text and adds no revision.
  expect(db.prepare('SELECT spec_json FROM workflow_revisions').pluck().all()).toEqual([text]);

  registry.setTuningLevel('flow', 'efficient');
  create({});
  // The workflow is at another level by now, but the first run still resolves to the text it was
  // created with.
  expect(resolveRunFrozenSpec(db, first)).toEqual({ workflowName: 'sprint', specJson: text });
  // One for standard and one for efficient, from three runs.
  expect(count('workflow_revisions')).toBe(2);
});

test('a restart repeats the old run, whatever its workflow has become', () => {
  const frozen = materializeForLevelAndMix('sprint', '{}', 'standard', 'claude-primary');
  // The workflow now has another mix and level than either replay, so a value taken from it
  // instead of from `frozenSpec` would show in the row.
  const replay = (frozenSpec: RunOptions['frozenSpec']) =>
    rowOf({ workflow: { runtime_mix: 'codex', tuning_level: 'efficient' }, options: { frozenSpec } });
  // `eval_enabled` stays null although the workflow is at the efficient level, which stores 0 for
  // an ordinary launch.
  expect(replay({ specJson: frozen, tuningLevel: 'standard', runtimeMix: 'claude-primary' })).toMatchObject({
    spec_hash: computeSpecHash(frozen),
    tuning_level: 'standard',
    runtime_mix: 'claude-primary',
    execution_model: 'programmatic',
    eval_enabled: null,
  });
  // Null is an answer of its own: the old run had no level and no mix, and neither may be filled
  // in from the workflow. Without a mix the run is orchestrated, where `claude-primary` made the
  // one above programmatic.
  expect(replay({ specJson: '{}', tuningLevel: null, runtimeMix: null })).toMatchObject({
    spec_hash: computeSpecHash('{}'),
    tuning_level: null,
    runtime_mix: null,
    execution_model: 'orchestrated',
    agent_provider: 'claude',
  });
});

test('a drawn run counts for the experiment that runs now', () => {
  // `as const` keeps `efficient` a literal type; as a plain string it would not fit `tuningLevel`.
  const options = { rotationExperimentId: 'draw', tuningLevel: 'efficient' } as const;
  // No variant was drawn, so the workflow itself is the arm and `createRun` passes the sentinel
  // for the baseline.
  expect(rowOf({ options })?.rotation_experiment_id).toBe('draw for __baseline__ at efficient');
  const variant = { variantId: 'v', variantLabel: 'Lean', variantSpecJson: '{"a":1}' };
  // This launch names no level and gets `standard`. A draw fills only the rotation column; the
  // columns for an experiment and its arm stay null.
  expect(rowOf({ options: { rotationExperimentId: 'draw', ...variant } })).toMatchObject({
    rotation_experiment_id: 'draw for v at standard',
    variant_id: 'v',
    variant_label: 'Lean',
    spec_hash: computeSpecHash('{"a":1}'),
    experiment_id: null,
    experiment_arm: null,
  });
});

const everyProvider = { getAgentProviderAccess: allProviders };
/**
 * A workflow that is not built in, with a definition of its own. Asking it for a mix or for the
 * efficient level ends in `not_built_in`.
 */
const own = { name: 'mine', spec_json: '{"id":"mine"}', tuning_level: 'custom' };

// The first entry is both the title and a part of the message that must be thrown. `toThrow` looks
// for a string anywhere in the message, so a short code such as `invalid_mix` is enough.
test.each<[string, Launch]>([
  [
    'Codex provider is disabled',
    {
      settings: { getAgentProviderAccess: () => ({ codex: false }) },
      options: { variantAgentProvider: 'codex' },
    },
  ],
  // The provider answers before anything is said about how it could run.
  [
    'OMP provider is disabled',
    { options: { requestedAgentRuntime: 'omp-pty', requestedExecutionModel: 'orchestrated' } },
  ],
  [
    'has no launch resolution yet',
    { settings: everyProvider, options: { requestedAgentRuntime: 'omp-pty' } },
  ],
  [
    'WorkflowRegistry.createRun: agent runtime "omp-sdk" does not belong',
    { options: { requestedAgentProvider: 'codex', requestedAgentRuntime: 'omp-sdk' } },
  ],
  [
    'requires the SDK substrate',
    { settings: { getForcedSubstrate: () => 'interactive' }, options: { requireSdkSubstrate: true } },
  ],
  ['invalid_mix', { options: { runtimeMix: 'gemini-primary' as never } }],
  ['not_built_in', { workflow: own, options: { runtimeMix: 'codex' } }],
  ['variant_conflict', { options: { runtimeMix: 'codex', variantId: 'v' } }],
  ['invalid_level', { options: { tuningLevel: 'fast' as never } }],
  ['not_built_in', { workflow: own, options: { tuningLevel: 'efficient' } }],
  ['variant_conflict', { options: { tuningLevel: 'efficient', variantSpecJson: '{}' } }],
  ['empty_custom_slot', { options: { tuningLevel: 'custom' } }],
  [
    "the 'claude-primary' runtime mix",
    { workflow: { runtime_mix: 'claude-primary' }, options: { requestedExecutionModel: 'orchestrated' } },
  ],
  ["the 'codex' runtime mix", { workflow: { runtime_mix: 'codex' }, substrate: 'interactive' }],
  [
    'OMP workflow runs are programmatic-only',
    { settings: everyProvider, options: { requestedAgentProvider: 'omp' } },
  ],
  ['needs a project', { options: { projectId: undefined } }],
])('refused with "%s", and nothing is written', (message, launch) => {
  const { create, count } = launcher(launch);
  expect(() => create(launch)).toThrow(message);
  // A launch writes to both tables, so both must be empty: a refusal has to come before the
  // transaction or undo all of it.
  expect([count('workflow_runs'), count('workflow_revisions')]).toEqual([0, 0]);
});

test('an unknown workflow is named before a missing session', () => {
  const { registry } = launcher({});
  // Two things are wrong with this call, the id and the empty session. The workflow is looked up
  // first, so that is the one named.
  expect(() => registry.createRun('gone', null, '')).toThrow('workflow gone not found');
  expect(() => registry.createRun('flow', null, '')).toThrow(
    'WorkflowRegistry.createRun: sessionId is required (run cannot be session-less)',
  );
});

test('a level may be asked for together with a variant that belongs to it', () => {
  const { registry, create } = launcher({});
  // Made at the efficient level, so its text is the one that belongs to that level.
  const { id, spec_json } = registry.createVariantFromCurrent('flow', 'Lean', 'efficient');
  const at = (tuningLevel: TuningLevel) =>
    create({ options: { tuningLevel, variantId: id, variantSpecJson: spec_json } });
  expect(registry.getRunById(at('efficient'))?.variant_id).toBe(id);
  // Same variant, other level: the two ask for different definitions, and the launch is refused
  // rather than one of them being ignored. The table above has the reverse, the right level with a
  // text of `{}` that does not belong to it.
  expect(() => at('thorough')).toThrow('variant_conflict');
});

// Title, pin in the workflow, pin in the project, options, and whether the run is allowed. The pin
// in the workflow goes before the one in the project, and the winner must fit the provider of the
// run: `codex-sdk` is refused in a Claude run and fine in a Codex run. A programmatic run may mix
// them, because `createRun` calls `assertLeadable` only for orchestrated ones.
test.each<[string, string | undefined, string | undefined, RunOptions, boolean]>([
  ['no pin', undefined, undefined, {}, true],
  ['a pin of the workflow', 'codex-sdk', undefined, {}, false],
  ['a pin of the project', undefined, 'codex-sdk', {}, false],
  ['a pin to a third provider', undefined, 'omp-sdk', {}, false],
  ['a pin to the provider of the run', undefined, 'claude-sdk', {}, true],
  ['a pin of the workflow over the one of the project', 'claude-sdk', 'codex-sdk', {}, true],
  ['a pin in a run that we drive', 'codex-sdk', undefined, { requestedExecutionModel: 'programmatic' }, true],
  ['a pin to Codex in a run of Codex', 'codex-sdk', undefined, { requestedAgentProvider: 'codex' }, true],
])('one agent leads all steps with %s', (_, inWorkflow, inProject, options, isAllowed) => {
  // Undefined without a pin, and spreading that into the definition below adds nothing.
  const runtimes = inWorkflow && { agentConfigs: { implement: { runtime: inWorkflow } } };
  const slot = JSON.stringify({ ...WORKFLOW_DEFINITIONS.sprint, ...runtimes });
  // At the custom level the run takes its definition from `spec_json`, so the pin written there
  // takes effect.
  const { db, create } = launcher({ workflow: { spec_json: slot, tuning_level: 'custom' } });
  const pins = { implement: inProject, interview: 'codex-sdk' }; // no step of this workflow needs the second
  // An absent pin becomes null in the row. The override for `implement` therefore exists in every
  // case, only without a runtime where the project pins nothing.
  for (const [agent_key, runtime = null] of Object.entries(pins)) {
    const texts = { name: agent_key, description: '', system_prompt: '', tools_json: '[]' };
    insertRow(db, 'agent_overrides', { id: agent_key, project_id: 1, agent_key, runtime, ...texts });
  }
  const refusal = refusalOf(() => create({ options }));
  // Checks the kind of refusal too: an error for any other reason would give false twice and fail
  // the case.
  expect([refusal === null, isMixedProviderOrchestratedError(refusal)]).toEqual([isAllowed, !isAllowed]);
});

/**
 * Hands back what was thrown, so that a test can look at the error itself and not just at its
 * message; null means that nothing was thrown.
 */
function refusalOf(act: () => unknown): unknown {
  try {
    act();
    return null;
  } catch (error) {
    return error;
  }
}
