/*
 * Drives agent changes through `AgentOverrideRouter` on a migrated database and checks the stored
 * rows, the refusals and the announced events. `twoProjects` supplies a router with two projects,
 * and its `apply` sends a change to the first. The shared drafts are spread into each change, so a
 * case states just what differs. The event emitter belongs to the module and outlives a test, so
 * tests that listen must remove their listeners at the end.
 */
import { expect, test } from 'vitest';
import { insertRow, migratedDatabase } from '../../../test/builders';
import {
  AGENT_OVERRIDE_ALL_CHANNEL,
  type AgentChange,
  AgentOverrideRouter,
  agentOverrideChangeEvents,
  agentOverrideProjectChannel,
} from './agentOverrideRouter';
import type { AgentOverrideErrorCode } from './agents/agentDraft';

/**
 * `initialize` replaces the router's single instance, so each call works on its own database with
 * fresh queues. `apply` is bound to project 1; tests that need project 2 call `overrides`
 * directly.
 */
function twoProjects() {
  const db = migratedDatabase();
  for (const id of [1, 2]) insertRow(db, 'projects', { id, name: `Project ${id}`, path: `/${id}` });
  const overrides = AgentOverrideRouter.initialize(db);
  return { db, overrides, apply: (change: AgentChange) => overrides.applyChange(1, change) };
}

const draft = { description: 'Helps', systemPrompt: 'Help.', tools: ['Read', 'Edit'] };
const upsert = { op: 'upsert', agentKey: 'implement', ...draft } as const;
/**
 * The odd spacing, accent and exclamation mark exercise the making of the key: lower-cased and
 * without the accent it is " my  helper! ", then "-my-helper-", and finally "my-helper".
 */
const createHelper = { op: 'createCustom', name: ' My  Hélper! ', ...draft } as const;

test('an edit replaces every field that can be edited', async () => {
  const { db, overrides, apply } = twoProjects();
  const codex = {
    role: 'sprint',
    enabledMcps: ['playwright', 'fal-ai'],
    runtime: 'codex-sdk',
    codexModel: 'gpt-x',
  };
  expect(await apply({ ...upsert, ...codex })).toEqual({ agentKey: 'implement' });
  const first = overrides.getByKey(1, 'implement');
  // The stored prompt is longer than the draft's, since a "## Result" section follows it. The
  // model given as `codexModel` is expected in both `codex_model` and `provider_model`.
  expect(first).toMatchObject({
    id: expect.stringMatching(/^ago_[0-9a-f]{20}$/),
    base_agent_key: 'implement',
    name: 'halvoran-implement',
    role: 'sprint',
    system_prompt: expect.stringMatching(/^Help\.\n\n## Result\n/),
    tools_json: '["Read","Edit"]',
    enabled_mcps_json: '["playwright","fal-ai"]',
    is_custom: 0,
    version: 1,
    runtime: 'codex-sdk',
    codex_model: 'gpt-x',
    provider_model: 'gpt-x',
  });
  await apply({ ...upsert, runtime: 'claude-sdk', model: 'sonnet' });
  // A bare upsert names no role, servers, runtime or model, and each of them must be emptied, not
  // kept from the write before. An edit is therefore a full replacement, and a caller has to send
  // whatever should stay.
  await apply(upsert);
  const cleared = {
    role: null,
    enabled_mcps_json: '[]',
    runtime: null,
    model: null,
    codex_model: null,
    provider_model: null,
  };
  // Three upserts give version 3, while the id stays that of the first write.
  expect(overrides.getByKey(1, 'implement')).toMatchObject({ ...cleared, id: first?.id, version: 3 });
  await apply({ op: 'reset', agentKey: 'implement' });
  expect(overrides.getByKey(1, 'implement')).toBeNull();
  expect(db.prepare('SELECT COUNT(*) FROM entity_events').pluck().get()).toBe(0);
});

test("a project's own agent keeps its key, and each project has its own agents", async () => {
  const { overrides, apply } = twoProjects();
  expect(await apply(createHelper)).toEqual({ agentKey: 'my-helper' });
  // Created second but expected first in the list below, which shows that the order is by key and
  // not by age.
  await apply({ ...createHelper, name: 'Aardvark' });
  // The same table now also holds a row of project 2, which must not turn up in the list of
  // project 1.
  await overrides.applyChange(2, upsert);
  // A new row has version 1, so this expectation holds and the update raises it to 2.
  await apply({ op: 'updateCustom', agentKey: 'my-helper', ...draft, role: 'reviewer', expectedVersion: 1 });
  expect(overrides.listByProject(1)).toMatchObject([
    { agent_key: 'aardvark' },
    {
      agent_key: 'my-helper',
      name: 'halvoran-my-helper',
      base_agent_key: null,
      is_custom: 1,
      role: 'reviewer',
      version: 2,
    },
  ]);
  await apply({ op: 'deleteCustom', agentKey: 'aardvark' });
  expect(overrides.listByProject(1)).toHaveLength(1);
});

// Each row gives the expected code, the change, and a message where the code alone would not tell
// two refusals apart. The cases rely on what the body stores first: a custom "own-helper" at
// version 1 and an override of the built-in "context". So `expectedVersion: 7` conflicts, "Own
// Helper" collides, and "context" is no custom agent. The name "¿?" has no usable character, so
// its key comes out empty.
test.each<[AgentOverrideErrorCode, AgentChange, string?]>([
  ['empty_description', { ...upsert, description: ' ' }],
  ['empty_tools', { ...upsert, tools: [] }],
  ['forbidden_tool', { ...upsert, tools: ['Read', 'Task'] }],
  ['invalid_mcp', { ...upsert, enabledMcps: ['halvoran'] }],
  ['forbidden_writer_call', { ...upsert, systemPrompt: 'Call mcp__halvoran__halvoran_update_task.' }],
  ['frontmatter_in_body', { ...upsert, systemPrompt: '\n---\ntools: Bash\n---\nHelp.' }],
  ['invalid_model', { ...upsert, model: 'gpt', runtime: 'claude-sdk' }],
  ['invalid_model', { ...upsert, model: 'opus' }],
  ['invalid_model', { ...upsert, model: 'opus', runtime: 'codex-sdk' }],
  ['invalid_runtime', { ...upsert, runtime: 'codex-pty' }],
  ['invalid_key', { ...upsert, agentKey: 'own-helper' }],
  ['invalid_key', { ...createHelper, name: '¿?' }],
  ['invalid_key', { ...createHelper, name: 'x'.repeat(300) }],
  ['reserved_key', { ...createHelper, name: 'Implement' }],
  ['reserved_key', { ...createHelper, name: 'human' }],
  ['duplicate_key', { ...createHelper, name: 'Own Helper' }],
  ['invalid_key', { op: 'updateCustom', agentKey: 'context', ...draft }],
  ['version_conflict', { op: 'updateCustom', agentKey: 'own-helper', ...draft, expectedVersion: 7 }],
  [
    'invalid_key',
    { op: 'reset', agentKey: 'own-helper' },
    'Agent "own-helper" is a custom agent — use deleteCustom, not reset.',
  ],
  [
    'invalid_key',
    { op: 'reset', agentKey: 'implement' },
    'No override exists for agent "implement" in this project.',
  ],
  [
    'invalid_key',
    { op: 'deleteCustom', agentKey: 'context' },
    'Agent "context" is a builtin override — use reset, not deleteCustom.',
  ],
  [
    'invalid_key',
    { op: 'deleteCustom', agentKey: 'nobody' },
    'No custom agent "nobody" exists in this project.',
  ],
  [
    'duplicate_key',
    { op: 'deleteCustom', agentKey: 'own-helper' },
    'Agent "own-helper" is referenced by workflow(s): Release, Tidy. Remove it from those steps first.',
  ],
])('refuses with %s and writes nothing: %j', async (code, change, message) => {
  const { db, overrides, apply } = twoProjects();
  await apply({ ...createHelper, name: 'Own Helper' });
  await apply({ ...upsert, agentKey: 'context' });
  const inner = [{ id: 'a', agent: 'own-helper' }];
  // Release names the agent solely inside a fan-out, and Tidy names it beside a null phase and a
  // step that is a number, which must be skipped without hiding the real one. Other has a fan-out
  // without `inner`. Together with Odd, whose text is not JSON, this leaves "Release, Tidy" as the
  // workflows that block the deletion.
  const specs = {
    Release: { phases: [{ steps: [{ agent: 'implement', fanOut: { inner } }] }] },
    Tidy: { phases: [null, { steps: [7, { agent: 'own-helper' }] }] },
    Other: { phases: [{ steps: [{ agent: 'implement', fanOut: {} }] }] },
  };
  for (const [name, spec] of Object.entries({ ...specs, Odd: '{' })) {
    const spec_json = typeof spec === 'string' ? spec : JSON.stringify(spec);
    insertRow(db, 'workflows', { id: name, project_id: 1, name, spec_json });
  }
  const rows = overrides.listByProject(1);
  const seen: unknown[] = [];
  // Registered after the setup, whose own changes would otherwise be recorded as events.
  agentOverrideChangeEvents.once(AGENT_OVERRIDE_ALL_CHANNEL, (event) => seen.push(event));
  await expect(apply(change)).rejects.toMatchObject({ code, ...(message ? { message } : {}) });
  // Comparing whole rows also catches a changed version or field, not just an added or missing
  // agent.
  expect(overrides.listByProject(1)).toEqual(rows);
  expect(seen).toEqual([]);
  // No event is expected, so the `once` listener is still attached and would carry over into the
  // next test.
  agentOverrideChangeEvents.removeAllListeners();
});

test('each change is announced once to its project and once to all', async () => {
  const { overrides } = twoProjects();
  const seen: unknown[] = [];
  for (const channel of [
    agentOverrideProjectChannel(1),
    agentOverrideProjectChannel(2),
    AGENT_OVERRIDE_ALL_CHANNEL,
  ]) {
    agentOverrideChangeEvents.on(channel, (event) => seen.push([channel, event]));
  }
  // Both changes start without waiting for each other. The reset is refused when no override
  // exists, so the pair succeeds only if the upsert has been committed first.
  await Promise.all([
    overrides.applyChange(1, upsert),
    overrides.applyChange(1, { op: 'reset', agentKey: 'implement' }),
  ]);
  const event = { projectId: 1, agentKey: 'implement' };
  const once = [
    [agentOverrideProjectChannel(1), event],
    [AGENT_OVERRIDE_ALL_CHANNEL, event],
  ];
  // Nothing from project 2's channel may appear. For each change the project's channel comes
  // before the common one, and the first change is announced in full before the second.
  expect(seen).toEqual([...once, ...once]);
  agentOverrideChangeEvents.removeAllListeners();
});
