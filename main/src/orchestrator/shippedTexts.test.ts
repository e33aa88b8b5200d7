import { readFileSync } from 'node:fs';
import { beforeEach, expect, test } from 'vitest';
import { HALVORAN_MCP_TOOL_NAMES } from '../../../shared/agents';
import { flattenSteps, type WorkflowStep } from '../../../shared/types/workflows';
import { WORKFLOW_DEFINITIONS } from '../../../shared/workflows/builtInDefinitions';
import { recordingLogger } from '../../../test/builders';
import { backlog } from '../../../test/builders/backlog';
import { shippedFile } from '../utils/shippedFile';
import { registerArtifactTool } from './artifacts';
import { registerBacklogTools } from './backlog';
import { buildBuiltInWorkflows } from './builtInWorkflows';
import { renderCustomFlowPrompt } from './customFlowPrompt';
import { registerDesignTools } from './design';
import { registerIdeaComponentTools } from './ideaComponents';
import { registerFindingTools, registerQuestionTool } from './inbox';
import { registerRunTool } from './mcpServer';
import type { AgentCallerKind } from './mcpServer/agentCaller';
import { findAgentTool } from './mcpServer/toolRegistry';
import { composeStepPrompt } from './programmatic/stepPrompt';
import { renderWorkflowPromptForRuntime } from './prompts/runtimeEnvelopes';
import { readWorkflowPromptForRow } from './workflowPrompt';

/** Our texts may name these before they are there. Take a name out once it stands in `agentToolNames.ts`. */
const AWAITED = ['halvoran_report_step', 'halvoran_request_verification'];

beforeEach(() => {
  const { db } = backlog();
  const deps = { db, logger: recordingLogger() };
  registerBacklogTools(deps);
  registerFindingTools(deps);
  registerQuestionTool();
  registerRunTool({ db });
  registerArtifactTool({ db, resolveRunFolder: () => '' });
  registerIdeaComponentTools({ db });
  registerDesignTools({ db });
});

function unknownTools(text: string, reader: AgentCallerKind, withheld: string[] = []): string[] {
  const named = new Set(Array.from(text.matchAll(/halvoran_[a-z_]*[a-z]/g), ([name]) => name));
  const known: readonly string[] = [...HALVORAN_MCP_TOOL_NAMES, ...AWAITED];
  return [...named].filter((name) => {
    const callers: readonly string[] = findAgentTool(name)?.callers ?? [reader];
    const isOffered = callers.includes(reader) || (reader === 'design' && callers.includes('chat'));
    return !known.includes(name) || !isOffered || withheld.includes(name);
  });
}

/** Where a line ends within a heading that is quoted, the rest of it is a heading of the text itself. */
const BROKEN_HEADING = /["`]#+[^"`\n]*$/m;

const workflows = buildBuiltInWorkflows();

test.each(workflows)('whoever leads $name is told of tools that it has', ({ name, path }) => {
  const row = { name, workflow_path: path, spec_json: '{}' };
  const read = readWorkflowPromptForRow(row);
  const rendered = renderWorkflowPromptForRuntime(read, {
    provider: 'codex',
    runtime: 'codex-sdk',
    turnKind: 'launch',
  });
  const custom = renderCustomFlowPrompt(WORKFLOW_DEFINITIONS[name]);
  const texts = [rendered.prompt, read.systemPromptAppend, custom].join('\n');
  expect(unknownTools(texts, 'flow')).toEqual([]);
  expect(texts).not.toMatch(BROKEN_HEADING);
});

/** In a run that is walked, the walk does this itself. */
const DONE_BY_THE_WALK = ['halvoran_report_step', 'halvoran_update_sprint_task'];

test.each(workflows)('whoever does one step of $name is told of tools that it has', ({ name }) => {
  const steps = flattenSteps(WORKFLOW_DEFINITIONS[name]);
  const stages = steps.flatMap(({ fanOut }) => fanOut?.inner ?? []);
  const withheld =
    stages.length > 0 ? [...DONE_BY_THE_WALK, 'halvoran_request_verification'] : DONE_BY_THE_WALK;
  const told = {
    workflowName: name,
    attempt: 1,
    runOwnedIdeaIds: ['ide_1', 'ide_2'],
    mergedDecomposition: true,
  };
  const prompts = [...steps, ...stages].map(
    (step: Partial<WorkflowStep> & Pick<WorkflowStep, 'id' | 'agent'>) =>
      composeStepPrompt({ ...told, step, ...(step.desc ? {} : { item: { id: 'tsk_1' } }) }),
  );
  expect(unknownTools(prompts.join('\n'), 'flow', withheld)).toEqual([]);
  expect(prompts.join('\n')).not.toMatch(BROKEN_HEADING);
});

test.each([
  ['talks about', 'idea-session', 'chat'],
  ['designs', 'design', 'design'],
] as const)('whoever %s an idea is told of tools that it has', (_, name, caller) => {
  const briefing = readFileSync(shippedFile(`orchestrator/workflows/${name}.md`), 'utf8');
  expect(unknownTools(briefing, caller)).toEqual([]);
});
