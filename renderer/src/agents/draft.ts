import { z } from 'zod';
import type { AgentEntry } from '../../../shared/types/agentCatalogue';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { counted } from '../components/words';

const draftSchema = z.object({
  description: z.string(),
  systemPrompt: z.string(),
  tools: z.array(z.string()),
  enabledMcps: z.array(z.string()),
  runtime: z.string().nullable(),
  model: z.string().nullable(),
  providerModel: z.string().nullable(),
});

/** What a person may change of an agent. */
export type AgentDraft = z.output<typeof draftSchema>;

export const draftFrom = (agent: AgentEntry): AgentDraft => draftSchema.parse(agent);

/** What was left unsaved, if it can still be read. */
export const storedDraft = (text: string): AgentDraft | undefined =>
  draftSchema.safeParse(parsedJson(text)).data;

export const isSame = (first: AgentDraft, second: AgentDraft): boolean =>
  JSON.stringify(first) === JSON.stringify(second);

/** "2 lines added, 1 removed"; without a word about the instructions when only a choice is new. */
export function changeInWords(before: AgentDraft, after: AgentDraft): string {
  const added = linesBeyond(after.systemPrompt, before.systemPrompt);
  const removed = linesBeyond(before.systemPrompt, after.systemPrompt);
  if (added && removed) return `${counted(added, 'line')} added, ${removed} removed`;
  if (added) return `${counted(added, 'line')} added`;
  return removed ? `${counted(removed, 'line')} removed` : 'Not saved yet';
}

function linesBeyond(text: string, other: string): number {
  const left = other.split('\n');
  return text.split('\n').filter((line) => {
    const place = left.indexOf(line);
    if (place >= 0) left.splice(place, 1);
    return place < 0;
  }).length;
}
