import { flattenStepIds, type WorkflowDefinition } from '../../../../shared/types/workflows';

/**
 * Tells the agent that leads a run how to report its steps. Nothing but their ids stands in backticks, so that both
 * people and tests find them. Empty without a definition.
 */
export function buildStepReportingAppend(definition: WorkflowDefinition | null): string {
  const ids = definition ? flattenStepIds(definition) : [];
  if (ids.length === 0) return '';
  return `# Report your steps

People follow this run by its steps. Call the tool halvoran_report_step for each of them: with the status "running" when
you begin it, and with "done", "skipped" or "failed" when you leave it. Report a step that asks a person before you ask:
the answer takes effect on the step that runs.

These are the ids, in their order:

${ids.map((id) => `- \`${id}\``).join('\n')}`;
}
