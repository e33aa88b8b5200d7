/*
 * Checks the texts that tell a leading agent which steps to report and how to work through fan-out
 * steps. Ids, agent names and script names are picked out of the rendered text and compared with
 * the definitions they came from, so rewording is free but a wrong name is not.
 */
import { expect, test } from 'vitest';
import { resolveWorkflowDefinition } from '../../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../../shared/workflows/builtInDefinitions';
import { buildFanOutAppend } from './fanOutInstructions';
import { renderFanOutBatchScripts } from './stageScripts';
import { buildStepReportingAppend } from './stepReporting';

const { planner, sprint } = WORKFLOW_DEFINITIONS;

test('an agent is told to report the steps that its run has, and no others', () => {
  // The built-in definition is shared with the other uses in this module, so the edits go to a
  // deep copy.
  const edited = structuredClone(planner);
  const [first] = edited.phases[0]!.steps;
  first!.id = 'kickoff';
  edited.phases[0]!.steps.pop();
  const ids = [...buildStepReportingAppend(edited).matchAll(/`([^`]+)`/g)].map(([, id]) => id);
  expect(ids).toEqual(edited.phases.flatMap(({ steps }) => steps.map(({ id }) => id)));
  expect(ids).toContain('kickoff');
  // A planner has no step that fans out, so it gets the same empty text as a missing definition.
  expect([buildStepReportingAppend(null), buildFanOutAppend(null), buildFanOutAppend(planner)]).toEqual([
    '',
    '',
    '',
  ]);
});

test('every stage of a lane has its agent and the stage to which a failure leads back', () => {
  const inner = [
    { id: 'alpha', agent: 'alpha-agent', loopback: 'beta' },
    { id: 'beta', agent: 'beta-agent' },
  ];
  const step = { id: 'each', name: 'Each', agent: 'implement', fanOut: { over: 'items', inner } };
  const spec = { id: 'own', phases: [{ id: 'p', label: 'P', color: '#fff', steps: [step] }] };
  const text = buildFanOutAppend(resolveWorkflowDefinition('own', JSON.stringify(spec)));
  expect(text).toContain('the resolved item set (`items`)');
  expect(text).toMatch(/`halvoran-alpha-agent`.* id `beta`/);
  // beta names no loopback and so falls back to alpha, the first stage; alpha keeps the beta it
  // names.
  expect(text).toMatch(/`halvoran-beta-agent`.* id `alpha`/);
});

test('only a thorough run looks at more than one size of screen', () => {
  const plain = buildFanOutAppend(sprint);
  const thorough = buildFanOutAppend(sprint, { tuningLevel: 'thorough' });
  expect(plain).not.toContain('viewports');
  expect(buildFanOutAppend(sprint, { tuningLevel: 'custom' })).toBe(plain);
  // Taking out that one sentence must give back the plain text, which shows that tuning changes
  // nothing else.
  expect(thorough.replace(/ This run is tuned \*\*thorough\*\*.*viewports\.$/m, '')).toBe(plain);
});

test('an agent is told of exactly the scripts that its worktree gets', () => {
  const text = buildFanOutAppend(sprint, { dispatch: 'workflow', workflowName: 'sprint' });
  const told = new Set([...text.matchAll(/Workflow\(\{name: "([^"]+)"/g)].map(([, name]) => name));
  const steps = sprint.phases.flatMap((phase) => phase.steps);
  // Installed names lack the prefix that the instructions use.
  const installed = renderFanOutBatchScripts('sprint', steps).map(({ name }) => `halvoran-${name}`);
  expect([...told]).toEqual(installed);
});
