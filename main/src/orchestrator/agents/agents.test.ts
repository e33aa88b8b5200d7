import { expect, test } from 'vitest';
import { parseMarkdownFrontmatter } from '../../../../shared/utils/frontmatter';
import { buildEffectiveEntry } from './agentEntry';
import {
  applyPromptAddenda,
  applyRunAgentTargetOverrides,
  applyVariantAgentDeltas,
  applyWorkflowAgentConfigs,
} from './agentLayers';
import { ensureResultSection, renderAgentMarkdown } from './agentMarkdown';
import type { AgentOverrideRow } from './agentOverrideTable';
import { catalogueMatchesCanonical, loadBuiltInAgents } from './builtInAgents';
import { computeEffectiveAgents, type EffectiveAgent } from './effectiveAgents';
import { unusedAgent } from './index';

const builtIns = loadBuiltInAgents();
const shipped = builtIns.get('implement')!;

const row = (given: Partial<AgentOverrideRow>): AgentOverrideRow => ({
  id: 'ago_1',
  project_id: 1,
  agent_key: 'implement',
  base_agent_key: 'implement',
  name: 'halvoran-implement',
  role: null,
  description: 'Builds with care',
  system_prompt: 'Build.\n\n## Result\n\nA list.',
  tools_json: '["Read","Edit"]',
  is_custom: 0,
  version: 1,
  created_at: '',
  updated_at: '2027-01-01 10:00:00',
  ...given,
});

function agentOf(agents: readonly EffectiveAgent[], agentKey = 'implement'): EffectiveAgent {
  return agents.find((agent) => agent.agentKey === agentKey)!;
}

test('a project without agents of its own has the shipped ones as they are', () => {
  expect(catalogueMatchesCanonical(builtIns)).toBe(true);
  const agents = computeEffectiveAgents(builtIns, []);
  expect(agents).toHaveLength(22);
  for (const agent of agents) {
    expect(agent).toMatchObject({ source: 'builtin', model: null, enabledMcps: [] });
    // Opened in the editor and saved unchanged, an agent reads as before.
    const written = parseMarkdownFrontmatter(renderAgentMarkdown(agent));
    const document = parseMarkdownFrontmatter(agent.rawContent!);
    expect(written.body.trim()).toBe(document.body.trim());
    expect({ role: agent.role, ...written.frontmatter }).toEqual(document.frontmatter);
  }
});

test("a project's own version replaces a shipped agent, and its own agents follow", () => {
  const older = row({ runtime: 'codex-sdk', codex_model: 'gpt-5.2-codex', provider_model: null });
  const helper = row({
    agent_key: 'helper',
    base_agent_key: null,
    is_custom: 1,
    model: 'gpt',
    tools_json: '{',
  });
  // This project had called an agent "context" before a release shipped one.
  const overtaken = row({ agent_key: 'context', base_agent_key: null, is_custom: 1 });
  const agents = computeEffectiveAgents(builtIns, [older, overtaken, helper]);
  expect(agents.map(({ agentKey }) => agentKey)).toEqual([...builtIns.keys(), 'helper']);
  expect(agentOf(agents)).toEqual({
    agentKey: 'implement',
    name: 'halvoran-implement',
    role: shipped.role,
    description: 'Builds with care',
    systemPrompt: 'Build.\n\n## Result\n\nA list.',
    tools: ['Read', 'Edit'],
    model: null,
    enabledMcps: [],
    source: 'builtin-override',
    runtime: 'codex-sdk',
    providerModel: 'gpt-5.2-codex',
    codexModel: 'gpt-5.2-codex',
  });
  expect(agentOf(agents, 'context')).toMatchObject({ description: 'Builds with care' });
  expect(agentOf(agents, 'helper')).toMatchObject({
    role: 'custom',
    model: null,
    tools: [],
    source: 'custom',
  });

  const entry = buildEffectiveEntry(agentOf(agents, 'helper'), helper, unusedAgent());
  expect(entry).toMatchObject({ isCustom: true, isOverridden: false, runtime: null, providerModel: null });
  expect(entry.stats).toEqual({
    model: 'Inherit',
    estPromptTokens: 7,
    costUsd: null,
    lastEditedAt: '2027-01-01 10:00:00',
    toolsEnabled: 0,
    toolsTotal: 8,
  });
});

test('each layer of a run changes what it names, and a changed document is written anew', () => {
  const untouched = computeEffectiveAgents(builtIns, []);
  const custom = {
    description: 'Copied',
    systemPrompt: 'Copy.',
    tools: ['Read', 'Task'] as 'Read'[],
    enabledMcps: ['ctx7', 'halvoran'],
  };
  const configured = applyWorkflowAgentConfigs(untouched, {
    implement: { custom, effort: 'high', codexModel: 'gpt-x' },
    context: { effort: 'low' },
    nobody: { model: 'opus' },
  });
  expect(configured.map(({ agentKey }) => agentKey)).toEqual([...builtIns.keys()]);
  const copy = agentOf(configured);
  expect(copy).toMatchObject({ description: 'Copied', tools: ['Read'], enabledMcps: ['ctx7'], model: null });
  expect(copy).toMatchObject({ role: shipped.role, source: 'builtin-override', providerModel: 'gpt-x' });
  expect(copy.systemPrompt).toMatch(/^Copy\.\n\n## Result\n/);
  expect(copy).not.toHaveProperty('rawContent');
  expect(agentOf(configured, 'context').rawContent).toBe(builtIns.get('context')!.rawContent);

  const pinned = agentOf(applyWorkflowAgentConfigs(untouched, { implement: { model: 'haiku' } }));
  expect(pinned).toMatchObject({ model: 'haiku', systemPrompt: shipped.systemPrompt });
  expect(pinned).not.toHaveProperty('rawContent');

  const deltas = { implement: { systemPrompt: "The variant's.", model: 'gpt' }, context: { model: 'opus' } };
  const varied = applyVariantAgentDeltas(configured, deltas);
  expect(agentOf(varied)).toMatchObject({ systemPrompt: "The variant's.", model: null, tools: ['Read'] });
  expect(agentOf(varied, 'context')).not.toHaveProperty('rawContent');

  const told = agentOf(applyPromptAddenda(untouched, { implement: { promptAddendum: 'Test it too.' } }));
  const [before, after] = told.systemPrompt.split('\n\nTest it too.\n\n');
  expect(`${before}\n\n${after}`).toBe(shipped.systemPrompt);
  expect(after).toMatch(/^## Result\n/);
  expect(agentOf(applyPromptAddenda(varied, { implement: 'Also this.' }))).toEqual({
    ...agentOf(varied),
    systemPrompt: "The variant's.\n\nAlso this.",
  });

  const target = { runtime: 'codex-sdk', model: null, providerModel: 'gpt-y', effort: null } as const;
  const moved = agentOf(applyRunAgentTargetOverrides([{ ...copy, model: 'opus' }], { implement: target }));
  expect(moved).toMatchObject({
    runtime: 'codex-sdk',
    model: null,
    providerModel: 'gpt-y',
    codexModel: 'gpt-y',
  });
  expect(moved).not.toHaveProperty('effort');
  const kept = applyRunAgentTargetOverrides([moved], { implement: { providerModel: null } });
  expect(agentOf(kept)).toMatchObject({ runtime: 'codex-sdk' });
  expect(agentOf(kept)).not.toHaveProperty('codexModel');
});

test.each([
  ['plain words, "quoted" \\ later', 'plain words, "quoted" \\ later'],
  ['Review: strict', '"Review: strict"'],
  ['C:\\src is "mine"', '"C:\\\\src is \\"mine\\""'],
  ["'quoted' first", `"'quoted' first"`],
  ['two\ntools: Bash', '"two\\ntools: Bash"'],
  ['next\u0085line\u2028here', '"next\\u0085line\\u2028here"'],
])('a description never leaves its line: %j', (description, written) => {
  const agent = { ...agentOf(computeEffectiveAgents(builtIns, [])), description };
  const enabledMcps = ['playwright', 'fal-ai', 'my.server\ntools: Bash'];
  const text = renderAgentMarkdown({ ...agent, enabledMcps, tools: ['Read'], model: 'a-model' });
  expect(text.split('\n').slice(0, 7)).toEqual([
    '---',
    'name: halvoran-implement',
    `description: ${written}`,
    'tools: Read, mcp__playwright__*, mcp__fal-ai__*, mcp__my_server_tools__Bash__*',
    'model: a-model',
    '---',
    '',
  ]);
});

test('a heading in an example is no description of the answer', () => {
  const prompt = 'Answer like this:\n```markdown\n## Result\n```';
  const completed = ensureResultSection(prompt);
  expect(completed).toMatch(/```\n\n## Result\n/);
  expect(ensureResultSection(completed)).toBe(completed);
});
