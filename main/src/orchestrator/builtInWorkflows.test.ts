import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CANONICAL_AGENT_KEYS, CLI_TOOLS } from '../../../shared/agents';
import { parseMarkdownFrontmatter } from '../../../shared/utils/frontmatter';
import {
  extractArchDesignSection,
  extractDesignSpecSection,
  extractIdeaSpecSection,
} from '../../../shared/utils/markdownSections';
import { parseThoroughnessDeclaration } from '../../../shared/utils/thoroughness';
import { temporaryFolder } from '../../../test/builders';
import { buildBuiltInWorkflows, resolveWorkflowBundle } from './builtInWorkflows';

const agents = buildBuiltInWorkflows().flatMap(({ name: flow, path }) =>
  resolveWorkflowBundle(path).agents.map(({ name, content }) => ({ flow, name, content })),
);

test('every workflow brings the agents it needs', () => {
  const keysOf = (flow: string) => agents.filter((agent) => agent.flow === flow).map((agent) => agent.name);
  const planner = [
    'adversarial-review',
    'architecture',
    'context',
    'epics',
    'research',
    'tasks',
    'ui-prototype',
  ];
  const sprint = [
    'address-review',
    'code-review',
    'dependency-analyzer',
    'implement',
    'runbook-bootstrap',
    'sprint-review',
    'sprint-verify',
    'task-verify',
    'visual-verify',
    'write-tests',
  ];
  expect(keysOf('planner')).toEqual(planner);
  expect(keysOf('sprint')).toEqual(sprint);
  expect(keysOf('ship')).toEqual([...planner, ...sprint].toSorted());
  expect(keysOf('launch')).toEqual([...planner, 'interview'].toSorted());
  expect(keysOf('compound')).toEqual(['compound-load', 'compound-writeback', 'compounder']);
  expect(keysOf('verify-setup')).toEqual(['verify-setup']);
  expect(new Set(agents.map((agent) => agent.name))).toEqual(new Set(CANONICAL_AGENT_KEYS));
});

test('an agent is the same in every workflow; copyAgents.mjs makes it so', () => {
  const texts = new Set(agents.map((agent) => agent.content));
  expect(texts.size).toBe(CANONICAL_AGENT_KEYS.length);
});

test.each(agents.filter(({ flow }) => flow !== 'ship'))(
  'the document of $name in $flow',
  ({ name, content }) => {
    const { frontmatter, body } = parseMarkdownFrontmatter(content);
    const filled = expect.stringMatching(/\w/);
    expect(frontmatter).toEqual({
      name: `halvoran-${name}`,
      description: filled,
      role: filled,
      tools: filled,
    });
    expect(CLI_TOOLS).toEqual(expect.arrayContaining(frontmatter.tools?.split(', ') ?? []));
    expect(body).toMatch(/^## Result$/m);
    expect(body).not.toContain('halvoran_'); // only whoever calls an agent writes records
    for (const [, json = ''] of body.matchAll(/^```json\n([^]*?)^```$/gm)) JSON.parse(json);
  },
);

/** What the document of an agent shows as its answer. */
function answersOf(agentKey: string): string[] {
  const document = agents.find((agent) => agent.name === agentKey)?.content ?? '';
  return [...document.matchAll(/^(`{3,})markdown\n([^]*?)\n\1$/gm)].map(([, , answer = '']) => answer);
}

test('the answers that documents show are understood', () => {
  const [spec, design, prototype] = ['context', 'architecture', 'ui-prototype'].map(
    (key) => answersOf(key)[0],
  );
  expect(extractIdeaSpecSection(spec)).toContain('### Open questions');
  expect(extractArchDesignSection(design)).toContain('### Risks');
  expect(extractDesignSpecSection(prototype)).toContain('### Keyboard');
  expect(answersOf('interview').map(parseThoroughnessDeclaration)).toEqual([null, 'v1', null]);
  for (const reviewer of ['adversarial-review', 'code-review']) {
    expect(answersOf(reviewer)[0]?.split('\n').at(-1)).toBe('REVIEW: BLOCKING');
  }
});

test('a bundle is what lies beside a document, in order', () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'flow/agents'), { recursive: true });
  for (const file of ['b.md', 'a.md', 'notes.txt']) writeFileSync(join(folder, 'flow/agents', file), file);
  expect(resolveWorkflowBundle(join(folder, 'flow.md'))).toEqual({
    name: 'flow',
    commands: [],
    agents: [
      { name: 'a', content: 'a.md' },
      { name: 'b', content: 'b.md' },
    ],
  });
  expect(resolveWorkflowBundle(join(folder, 'other.md'))).toEqual({
    name: 'other',
    commands: [],
    agents: [],
  });
  expect(resolveWorkflowBundle(null).agents).toEqual([]);
});
