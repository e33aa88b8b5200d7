import { z } from 'zod';
import type { WorkflowDefinition } from '../../../../shared/types/workflows';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { settleDraft, useDraft } from '../../data/useDraft';
import { isSameDefinition } from './comparison';

/** What the screen cannot do without. A draft may be wrong in every other way: that is what it is for. */
const shape = z.object({
  id: z.string(),
  phases: z.array(
    z.object({
      id: z.string(),
      label: z.string(),
      steps: z.array(
        z.object({
          id: z.string(),
          name: z.string(),
          agent: z.string(),
          fanOut: z.object({ inner: z.array(z.object({ id: z.string(), agent: z.string() })) }).optional(),
        }),
      ),
    }),
  ),
});
const draftSchema = z.custom<WorkflowDefinition>((value) => shape.safeParse(value).success);

/** The definition as the person is changing it. It is kept until it is saved or dropped. */
export function useDefinitionDraft(key: string, saved: WorkflowDefinition) {
  const [text, write] = useDraft(key);
  const draft = draftSchema.safeParse(parsedJson(text)).data ?? saved;
  return {
    draft,
    isChanged: !isSameDefinition(draft, saved),
    change: (next: WorkflowDefinition) => write(isSameDefinition(next, saved) ? '' : JSON.stringify(next)),
    discard: () => write(''),
    settle: () => settleDraft(key, text),
  };
}

/** Definitions of earlier releases may lack what is asked of one that is saved today. */
export const completed = (definition: WorkflowDefinition): WorkflowDefinition => ({
  ...definition,
  phases: definition.phases.map((phase) => ({
    ...phase,
    steps: phase.steps.map((step) => ({ ...step, mcps: step.mcps ?? [], retries: step.retries ?? 0 })),
  })),
});
