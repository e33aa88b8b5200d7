/** The prompt of the agent that leads a whole run. A step that we start alone gets its own: programmatic/stepPrompt.ts. */
import { readFileSync } from 'node:fs';
import type { Workflow } from '../../../shared/types/workflowRows';
import { resolveWorkflowDefinition, type WorkflowDefinition } from '../../../shared/types/workflows';
import { parseMarkdownFrontmatter } from '../../../shared/utils/frontmatter';
import { renderCustomFlowPrompt } from './customFlowPrompt';
import { buildFanOutAppend } from './prompts/fanOutInstructions';
import { buildStepReportingAppend } from './prompts/stepReporting';

export interface WorkflowPrompt {
  prompt: string;
  /** For the agent's system prompt; may be empty. */
  systemPromptAppend: string;
}

/** What a run froze at its start. Its workflow may have been edited since. */
export interface FrozenWorkflow {
  specJson?: string | null;
  tuningLevel?: string | null;
}

export class WorkflowPromptReadError extends Error {
  override readonly name = 'WorkflowPromptReadError';
}

/** For a run, always pass what it froze; without it, the workflow is read as it stands now. */
export function readWorkflowPromptForRow(
  row: Pick<Workflow, 'name' | 'workflow_path' | 'spec_json'>,
  frozen?: FrozenWorkflow,
): WorkflowPrompt {
  const definition = resolveWorkflowDefinition(row.name, frozen ? frozen.specJson : row.spec_json);
  const { prompt, systemPromptAppend } = row.workflow_path
    ? readWorkflowPrompt(row.workflow_path)
    : customPrompt(row.name, definition);
  const appends = [
    systemPromptAppend,
    buildStepReportingAppend(definition),
    buildFanOutAppend(definition, { tuningLevel: frozen?.tuningLevel }),
  ];
  return { prompt, systemPromptAppend: appends.filter(Boolean).join('\n\n') };
}

/** Reads the document of a workflow. */
export function readWorkflowPrompt(path: string): WorkflowPrompt {
  const { frontmatter, body } = parseMarkdownFrontmatter(readDocument(path));
  const prompt = body.trim();
  if (!prompt) throw new WorkflowPromptReadError(`The prompt in the workflow document ${path} is empty.`);
  return { prompt, systemPromptAppend: frontmatter.system_prompt_append ?? '' };
}

function readDocument(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch (cause) {
    throw new WorkflowPromptReadError(`The workflow document ${path} cannot be read.`, { cause });
  }
}

function customPrompt(workflowName: string, definition: WorkflowDefinition | null): WorkflowPrompt {
  if (!definition) {
    throw new WorkflowPromptReadError(`The workflow "${workflowName}" has neither a document nor steps.`);
  }
  return { prompt: renderCustomFlowPrompt(definition), systemPromptAppend: '' };
}
