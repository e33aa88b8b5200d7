/*
 * Holds the workflow and agent documents that ship with the program against the code that depends
 * on them. Steps, gates and agent lists are compared with the definitions, and the sample answers
 * inside agent documents are run through the parsers that read real answers. The documents are
 * loaded once, before the tests, because some tests are generated from them. Rewording a document
 * can therefore fail a test here although no code has changed.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CANONICAL_AGENT_KEYS, CLI_TOOLS } from '../../../shared/agents';
import { flattenSteps } from '../../../shared/types/workflows';
import { parseMarkdownFrontmatter } from '../../../shared/utils/frontmatter';
import {
  extractArchDesignSection,
  extractDesignSpecSection,
  extractIdeaSpecSection,
} from '../../../shared/utils/markdownSections';
import { parseThoroughnessDeclaration } from '../../../shared/utils/thoroughness';
import { WORKFLOW_DEFINITIONS } from '../../../shared/workflows/builtInDefinitions';
import { temporaryFolder } from '../../../test/builders';
import { parseAdversarialReviewDoc } from './adversarialReviewDoc';
import { buildBuiltInWorkflows, resolveWorkflowBundle } from './builtInWorkflows';
import { EarlierAnswers } from './programmatic/earlierAnswers';
import {
  extractFixGuidance,
  judgeCodeReview,
  readReviewVerdict,
  readSprintFailure,
  readVerdict,
} from './programmatic/stepVerdicts';
import { DESIGN_MODE_OPTION, isApproveAnswer } from './questionGateEffects';
import { parseVisualTaskSection } from './verify/visualTaskSection';
import { readWorkflowPrompt } from './workflowPrompt';

/**
 * One entry for each agent in each workflow, so an agent used by three workflows appears three
 * times.
 */
const agents = buildBuiltInWorkflows().flatMap(({ name: flow, path }) =>
  resolveWorkflowBundle(path).agents.map(({ name, content }) => ({ flow, name, content })),
);

const documents = buildBuiltInWorkflows().map(({ name, path }) => ({
  name,
  definition: WORKFLOW_DEFINITIONS[name],
  text: readWorkflowPrompt(path).prompt,
}));

/** The text below each heading of the given level. */
function sectionsOf(text: string, level: '##' | '###'): Map<string, string> {
  // The space after the marks keeps level two from matching a level three heading. The first piece
  // is what stands before any heading and is dropped.
  const sections = text.split(new RegExp(`^${level} `, 'm')).slice(1);
  return new Map(
    sections.map((section) => {
      // A section that reads Plan, line break, Text becomes the key Plan with the value Text.
      const [heading = ''] = section.split('\n', 1);
      return [heading, section.slice(heading.length).trim()];
    }),
  );
}

test.each(documents)(
  'the document of $name tells every step and what its gates say',
  ({ definition, text }) => {
    const steps = flattenSteps(definition);
    const told = sectionsOf(text, '###');
    // Compared as ordered lists, so a missing, additional, renamed or misplaced step fails.
    expect([...told.keys()]).toEqual(steps.map(({ name }) => name));

    const asking = steps.filter(({ name }) => told.get(name)?.startsWith('Gate, header'));
    // A step without its own gate header uses its name. The loopback is an id, while the document
    // names the step, so it is translated first.
    const gates = asking.map(({ name, gateHeader = name, loopback }) => ({
      header: gateHeader,
      goesBackTo: steps.find(({ id }) => id === loopback)?.name,
    }));
    const toldGates = asking.map(({ name }) => {
      // Documents wrap their lines, and the dot in the pattern below does not cross a line break.
      const unwrapped = told.get(name)?.replace(/\s+/g, ' ');
      // Without a match both values are undefined, so the comparison fails and shows the gate
      // instead of the destructuring throwing.
      const [, header, goesBackTo] = /header `(.+?)`.*"Revise" goes back to "(.+?)"/.exec(unwrapped!) ?? [];
      return { header, goesBackTo };
    });
    expect(toldGates).toEqual(gates);
  },
);

test('what several documents tell, they tell alike', () => {
  expect(new Set(documents.map(({ text }) => sectionsOf(text, '##').get('How you lead'))).size).toBe(1);
  const textOf = (flow: string) => documents.find(({ name }) => name === flow)!.text;
  const shipped = sectionsOf(textOf('ship'), '###');
  // Each step of sprint must be in ship word for word; ship may have more. An edit to a shared
  // step has to be made in both documents.
  for (const [step, told] of sectionsOf(textOf('sprint'), '###')) expect(shipped.get(step)).toBe(told);
});

test('every way to approve an idea reads as an approval, and the first leads to the design', () => {
  const approveIdea = sectionsOf(documents.find(({ name }) => name === 'planner')!.text, '###').get(
    'Approve idea',
  );
  // Cuts out the text between two bold phrases, across line breaks. If either phrase is reworded,
  // the result is empty and the expectation of two options fails.
  const fork = /\*\*The design fork\.\*\*([^]*?)\*\*More than one idea/.exec(approveIdea!)?.[1] ?? '';
  const options = Array.from(fork.matchAll(/^- · \*\*(.+?)\*\*/gm), ([, label = '']) => label);
  expect(options).toEqual([DESIGN_MODE_OPTION, expect.any(String)]);
  // The labels are what a person picks, so each one has to be recognised as a yes when it comes
  // back as an answer.
  for (const label of options) expect(isApproveAnswer({ answers: { question: label } })).toBe(true);
});

test('every workflow brings the agents it needs', () => {
  const keysOf = (flow: string) => agents.filter((agent) => agent.flow === flow).map((agent) => agent.name);
  // Bundles come sorted by name, so these lists have to stay in alphabetical order.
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
  // Joining two sorted lists breaks the order, so the result is sorted again to match the bundle.
  expect(keysOf('ship')).toEqual([...planner, ...sprint].toSorted());
  expect(keysOf('launch')).toEqual([...planner, 'interview'].toSorted());
  expect(keysOf('compound')).toEqual(['compound-load', 'compound-writeback', 'compounder']);
  expect(keysOf('verify-setup')).toEqual(['verify-setup']);
  // Works both ways: an agent document without a canonical key fails, and so does a key without a
  // document.
  expect(new Set(agents.map((agent) => agent.name))).toEqual(new Set(CANONICAL_AGENT_KEYS));
});

test('an agent is the same in every workflow; copyAgents.mjs makes it so', () => {
  // Copies with the same text collapse into one. A single copy that was edited alone makes the set
  // larger than the number of keys.
  const texts = new Set(agents.map((agent) => agent.content));
  expect(texts.size).toBe(CANONICAL_AGENT_KEYS.length);
});

// The agents of ship are those of planner and sprint with the same texts, as the tests above
// require, so checking them again would add nothing.
test.each(agents.filter(({ flow }) => flow !== 'ship'))(
  'the document of $name in $flow',
  ({ name, content }) => {
    const { frontmatter, body } = parseMarkdownFrontmatter(content);
    const filled = expect.stringMatching(/\w/);
    // Exactly these four fields: one more or one fewer fails, and the last three must contain more
    // than blanks or punctuation.
    expect(frontmatter).toEqual({
      name: `halvoran-${name}`,
      description: filled,
      role: filled,
      tools: filled,
    });
    expect(CLI_TOOLS).toEqual(expect.arrayContaining(frontmatter.tools?.split(', ') ?? []));
    expect(body).toMatch(/^## Result$/m);
    expect(body).not.toContain('halvoran_'); // only whoever calls an agent writes records
    // Parsing is the whole check, since a broken example throws and so fails the test.
    for (const [, json = ''] of body.matchAll(/^```json\n([^]*?)^```$/gm)) JSON.parse(json);
  },
);

/** What the document of an agent shows as its answer. */
function answersOf(agentKey: string): string[] {
  const document = agents.find((agent) => agent.name === agentKey)?.content ?? '';
  // The closing fence must be as long as the opening one, so an answer fenced with four backticks
  // can itself contain blocks fenced with three.
  return [...document.matchAll(/^(`{3,})markdown\n([^]*?)\n\1$/gm)].map(([, , answer = '']) => answer);
}

test('the answers that documents show are understood', () => {
  const [spec, design, prototype] = ['context', 'architecture', 'ui-prototype'].map(
    (key) => answersOf(key)[0],
  );
  expect(extractIdeaSpecSection(spec)).toContain('### Open questions');
  expect(extractArchDesignSection(design)).toContain('### Risks');
  expect(extractDesignSpecSection(prototype)).toContain('### Keyboard');
  // The document shows three answers, and only the second declares a thoroughness.
  expect(answersOf('interview').map(parseThoroughnessDeclaration)).toEqual([null, 'v1', null]);

  const [critique = ''] = answersOf('adversarial-review');
  // The same critique goes through two readers, the short verdict and the full parse, which have
  // to agree that something blocks.
  expect(readReviewVerdict(critique)).toBe('blocking');
  expect(parseAdversarialReviewDoc(critique)).toMatchObject({
    blocking: [{ id: 'AR-3', severity: 'blocker', fix: expect.stringContaining('Escape') }],
    findings: [{ id: 'AR-4' }],
    prior: [{ status: 'resolved' }, { status: 'superseded', ref: 'AR-4' }],
  });
  expect(judgeCodeReview(answersOf('code-review')[0]!)?.defects).toContain('monthFile.ts:18');
  // Results follow the order of the samples in the document, so moving a sample there changes this
  // list and the one of the visual sections below.
  expect(answersOf('task-verify').map(readVerdict)).toEqual(['fail', 'pass', 'pass', null]);
  expect(extractFixGuidance(answersOf('task-verify')[0]!)).toContain('March 2025');
  const howToLook = answersOf('task-verify').map((answer) => parseVisualTaskSection(answer).kind);
  expect(howToLook).toEqual(['missing', 'task', 'not-applicable', 'missing']);
  expect(readSprintFailure(answersOf('sprint-verify')[0]!)).toContain('closes on Escape');

  const item = { id: 'tsk_1' };
  const earlier = new EarlierAnswers();
  // Both answers are remembered for the same item, so recalling it must give the files of both
  // agents as one list.
  for (const agent of ['implement', 'write-tests']) earlier.remember({ item }, answersOf(agent)[0]!);
  expect(earlier.recall({ item }).laneFiles).toEqual([
    'src/sheet/menu.tsx',
    'src/export/ExportDialog.tsx',
    'src/export/monthFile.test.ts',
  ]);
});

test('a bundle is what lies beside a document, in order', () => {
  const folder = temporaryFolder();
  mkdirSync(join(folder, 'flow/agents'), { recursive: true });
  // Each file contains its own name, so the expected content shows which file was read. They are
  // written out of order, with one that is no Markdown and must be left out.
  for (const file of ['b.md', 'a.md', 'notes.txt']) writeFileSync(join(folder, 'flow/agents', file), file);
  // The document flow.md is never created: the folder beside its path is enough to find the
  // agents.
  expect(resolveWorkflowBundle(join(folder, 'flow.md'))).toEqual({
    name: 'flow',
    commands: [],
    agents: [
      { name: 'a', content: 'a.md' },
      { name: 'b', content: 'b.md' },
    ],
  });
  // A document without such a folder, or no path at all, gives an empty bundle and no error.
  expect(resolveWorkflowBundle(join(folder, 'other.md'))).toEqual({
    name: 'other',
    commands: [],
    agents: [],
  });
  expect(resolveWorkflowBundle(null).agents).toEqual([]);
});
