/*
 * Checks how the leading prompt of a run is put together, from a document on disk or from a
 * definition. Documents are written to a temporary folder and read back, while the built-in
 * workflows are read from their real paths. The later tests compare a row read alone with the same
 * row read together with what a run froze.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { WORKFLOW_DEFINITIONS } from '../../../shared/workflows/builtInDefinitions';
import { temporaryFolder } from '../../../test/builders';
import { buildBuiltInWorkflows } from './builtInWorkflows';
import { readWorkflowPrompt, readWorkflowPromptForRow, WorkflowPromptReadError } from './workflowPrompt';

function document(text: string): string {
  const path = join(temporaryFolder(), 'flow.md');
  writeFileSync(path, text);
  return path;
}

test.each([
  ['---\r\nsystem_prompt_append: Be brief.\r\n---\r\n\r\nDo it.\r\n', 'Be brief.'],
  ['---\nname: flow\n---\nDo it.', ''],
  ['Do it.', ''],
])('the document %j is read', (text, systemPromptAppend) => {
  expect(readWorkflowPrompt(document(text))).toEqual({ prompt: 'Do it.', systemPromptAppend });
});

test('a document without a prompt and a missing one are refused by their path', () => {
  // The body is a space and line breaks, which trim to nothing, so front matter alone does not
  // count as a prompt.
  const empty = document('---\nname: flow\n---\n \n');
  expect(() => readWorkflowPrompt(empty)).toThrow(/flow\.md is empty/);
  expect(() => readWorkflowPrompt('/nowhere/flow.md')).toThrow(
    expect.objectContaining({
      name: WorkflowPromptReadError.name,
      message: expect.stringContaining('/nowhere/flow.md'),
      cause: expect.objectContaining({ code: 'ENOENT' }),
    }),
  );
});

const rows = buildBuiltInWorkflows().map(({ name, path }) => ({
  name,
  workflow_path: path,
  spec_json: '{}',
}));

test.each(rows)('a run of $name that changed nothing is led as the workflow stands', (row) => {
  const asItStands = readWorkflowPromptForRow(row);
  expect(asItStands.systemPromptAppend).toContain('halvoran_report_step');
  // An empty object and an empty string both stand for "no definition of its own", and a null
  // level gives the same text as 'standard'.
  expect(readWorkflowPromptForRow(row, { specJson: '{}', tuningLevel: 'standard' })).toEqual(asItStands);
  expect(readWorkflowPromptForRow(row, { specJson: '', tuningLevel: null })).toEqual(asItStands);
});

test('a run is led through the steps that it froze, whatever became of its workflow', () => {
  const [phase] = WORKFLOW_DEFINITIONS.sprint.phases;
  const frozen = { id: 'own', phases: [phase] };
  // The row holds another definition than the frozen one, so a step of the row in the text would
  // show that the wrong source was read.
  const row = { name: 'own', workflow_path: null, spec_json: JSON.stringify(WORKFLOW_DEFINITIONS.compound) };
  const { prompt, systemPromptAppend } = readWorkflowPromptForRow(row, { specJson: JSON.stringify(frozen) });
  expect(prompt).toContain('`analyze-dependencies` — Analyze dependencies');
  expect(prompt + systemPromptAppend).not.toContain('load-sprint');
  // Nothing is frozen here, and '{}' under a name that is not built in yields no definition;
  // without a document either, the error names the workflow.
  expect(() => readWorkflowPromptForRow({ ...row, spec_json: '{}' })).toThrow('"own"');
});
