/*
 * Checks how the settings of one agent are layered for a run, and which agents a run's steps call
 * for. `runWith` writes the given layers into the tables that the resolver reads, in a migrated
 * database, and the tests read the agents back through the functions of runAgents.ts. Further
 * cases break single layers, use an older schema, or start runs through the workflow registry
 * instead of `runWith`.
 */
import { expect, test } from 'vitest';
import type { RunAgentTarget, WorkflowAgentConfig } from '../../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import { insertRow, insertRun, migratedDatabase, olderRun, recordingLogger } from '../../../../test/builders';
import { AgentOverrideRouter } from '../agentOverrideRouter';
import { buildBuiltInWorkflows } from '../builtInWorkflows';
import { computeSpecHash } from '../specHash';
import { WorkflowRegistry } from '../workflowRegistry';
import type { VariantAgentDelta } from './agentLayers';
import { listRunAgentTargets, resolveRunDeployableAgents, resolveRunEffectiveAgents } from './runAgents';

/** A run of sprint whose definition gives `implement` these settings. */
async function runWith(given: {
  override?: { model: string };
  config?: WorkflowAgentConfig;
  variant?: VariantAgentDelta;
  target?: RunAgentTarget;
}) {
  const db = migratedDatabase();
  const { override, config = {}, variant, target } = given;
  // Replaces `agentConfigs` of the sprint definition as a whole, so `implement` is the one agent
  // that the workflow configures here.
  const spec = (settings: WorkflowAgentConfig) =>
    JSON.stringify({ ...WORKFLOW_DEFINITIONS.sprint, agentConfigs: { implement: settings } });
  // The run carries the hash and the revision below carries the text. Both must come from the same
  // `spec(config)` string, or the two would not belong together.
  const runId = insertRun(db, { agent_provider: 'claude', spec_hash: computeSpecHash(spec(config)) });
  insertRow(db, 'workflow_revisions', {
    workflow_id: 'wf-sprint',
    spec_hash: computeSpecHash(spec(config)),
    spec_json: spec(config),
  });
  // What is edited after the start of a run does not reach it.
  db.prepare('UPDATE workflows SET spec_json = ?').run(spec({ model: 'fable' }));
  // Goes through the router, as a project's own change does. The given model is spread last, over
  // a draft that is otherwise complete.
  if (override) {
    const draft = {
      description: 'Own',
      systemPrompt: 'Own.',
      tools: ['Read'],
      runtime: 'claude-sdk',
      ...override,
    };
    await AgentOverrideRouter.initialize(db).applyChange(1, {
      op: 'upsert',
      agentKey: 'implement',
      ...draft,
    });
  }
  if (variant) {
    insertRow(db, 'workflow_variants', {
      id: 'variant',
      workflow_id: 'wf-sprint',
      label: 'B',
      agent_overrides_json: JSON.stringify({ implement: variant }),
    });
    // No WHERE is needed, since `runWith` inserts a single run.
    db.prepare("UPDATE workflow_runs SET variant_id = 'variant'").run();
  }
  if (target)
    db.prepare('UPDATE workflow_runs SET agent_target_overrides_json = ?').run(
      JSON.stringify({ implement: target }),
    );
  return { db, runId };
}

/**
 * A whole agent kept in the workflow's settings. The variant case below expects its description to
 * survive while the variant replaces its prompt.
 */
const custom = {
  description: 'Copy',
  systemPrompt: 'The copy.',
  tools: ['Read'],
  enabledMcps: [],
} as WorkflowAgentConfig['custom'];

// The rows climb through the layers, and the last layer set must win. The addendum is the
// exception, as it adds instead of replacing: "Varied." and "More." end up in one prompt with a
// blank line between them.
test.each<[string, Parameters<typeof runWith>[0], Record<string, unknown>]>([
  ['the project', { override: { model: 'sonnet' } }, { model: 'sonnet', description: 'Own' }],
  [
    'the workflow',
    { override: { model: 'sonnet' }, config: { model: 'opus' } },
    { model: 'opus', description: 'Own' },
  ],
  [
    'the variant',
    { config: { custom, model: 'opus' }, variant: { systemPrompt: 'Varied.' } },
    { model: 'opus', description: 'Copy', systemPrompt: 'Varied.' },
  ],
  [
    'the tuning level',
    { variant: { systemPrompt: 'Varied.' }, config: { promptAddendum: 'More.' } },
    { systemPrompt: 'Varied.\n\nMore.' },
  ],
  [
    'a person, for this run',
    { config: { model: 'opus' }, variant: { model: 'haiku' }, target: { model: 'sonnet' } },
    { model: 'sonnet' },
  ],
])('the last word on an agent has %s', async (_, given, expected) => {
  const { db, runId } = await runWith(given);
  const agents = resolveRunEffectiveAgents(db, runId);
  // Layers change agents without adding or dropping one: `implement` is a built-in key, so the
  // project's version takes its place in the list.
  expect(agents).toHaveLength(22);
  expect(agents.find(({ agentKey }) => agentKey === 'implement')).toMatchObject(expected);
});

test('what cannot be read costs only itself', async () => {
  const logger = recordingLogger();
  // Two layers are broken in different ways: "{" is not JSON, while "[]" is JSON but no set of
  // targets. The variant's "haiku" is lost with its layer, and "opus" from the workflow stands.
  const { db, runId } = await runWith({ config: { model: 'opus' }, variant: { model: 'haiku' } });
  db.exec("UPDATE workflow_variants SET agent_overrides_json = '{'");
  db.exec("UPDATE workflow_runs SET agent_target_overrides_json = '[]'");
  // Two rounds, because the variant warning comes at each call and the target warning once per
  // run: 2 + 1 gives the 3 lines below.
  for (const _ of [1, 2]) {
    const agents = resolveRunEffectiveAgents(db, runId, logger);
    expect(agents.find(({ agentKey }) => agentKey === 'implement')).toMatchObject({ model: 'opus' });
  }
  const about = (part: string) => logger.lines.filter((line) => line.includes(part));
  expect(about('malformed agent_overrides_json for variant=variant')).toHaveLength(2);
  expect(about(`malformed agent_target_overrides_json for runId=${runId}`)).toHaveLength(1);
  expect(logger.lines).toHaveLength(3);
  // An unknown run is no failed read. The lookup finds no row, so the list is empty.
  expect(resolveRunEffectiveAgents(db, 'nobody', logger)).toEqual([]);

  // This schema has no table of overrides, which counts as a project without any. The warning must
  // be the last line, so the later layers stay silent.
  const older = resolveRunEffectiveAgents(olderRun(28).db, 'run', logger);
  expect(older.map(({ source }) => source)).toEqual(Array(22).fill('builtin'));
  expect(logger.lines.at(-1)).toMatch(/agent_overrides read failed for projectId=1 \(table absent\?\)/);
});

test('a run needs the agents of its own steps', () => {
  const db = migratedDatabase();
  insertRow(db, 'projects', { id: 1, name: 'Shop', path: '/shop' });
  const registry = new WorkflowRegistry(db, recordingLogger());
  registry.ensureGlobalBuiltIns(buildBuiltInWorkflows());
  const sprint = registry.listByProject(1).find(({ name }) => name === 'sprint')!;
  const { runId } = registry.createRun(sprint.id, 'sdk', 'session', null, { projectId: 1 });
  const agents = resolveRunDeployableAgents(db, runId);
  // Nine of the 22 agents, in the order of the resolved list, since filtering keeps it.
  expect(agents.map(({ agentKey }) => agentKey)).toEqual([
    'implement',
    'write-tests',
    'code-review',
    'address-review',
    'dependency-analyzer',
    'task-verify',
    'visual-verify',
    'sprint-verify',
    'sprint-review',
  ]);
  // A built-in agent begins with a null model and this project overrides none, so "sonnet" comes
  // from what the run lays over it.
  expect(agents[0]).toMatchObject({ model: 'sonnet', effort: 'high' });
  const chat = registry.createRun(registry.ensureQuickWorkflow(1), 'sdk', 'session');
  // A chat has no steps. That means no agents to deploy, yet all 22 as targets to choose for.
  expect(resolveRunDeployableAgents(db, chat.runId)).toEqual([]);
  expect(listRunAgentTargets(db, chat.runId)).toHaveLength(22);
});

test('the targets of a run name the provider that each agent starts on', async () => {
  // The null model matters: it must clear the workflow's "opus", while the effort, which the
  // target does not mention, stays "high".
  const target = { runtime: 'codex-sdk', providerModel: 'gpt-x', model: null } as const;
  const { db, runId } = await runWith({ config: { model: 'opus', effort: 'high' }, target });
  const targets = listRunAgentTargets(db, runId);
  expect(targets.find(({ agentKey }) => agentKey === 'implement')).toEqual({
    agentKey: 'implement',
    provider: 'codex',
    runtime: 'codex-sdk',
    model: null,
    providerModel: 'gpt-x',
    effort: 'high',
  });
  // Without a runtime of its own an agent falls back to the provider of the run, which `runWith`
  // sets to "claude".
  expect(targets.find(({ agentKey }) => agentKey === 'code-review')).toMatchObject({
    provider: 'claude',
    runtime: null,
  });
});
