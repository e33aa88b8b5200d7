/** What OMP answers to questions about its session. A field of another type than expected counts as absent. */
import { z } from 'zod';
import { withoutAbsent } from '../../../../../../shared/utils/withoutAbsent';
import { OmpRpcProtocolError } from './errors';

const text = z.string().optional().catch(undefined);
const number = z.number().optional().catch(undefined);
const flag = z.boolean().optional().catch(undefined);
const count = z.number().catch(0);

const modelSchema = z
  .object({
    id: z.string(),
    provider: z.string(),
    name: text,
    api: text,
    reasoning: flag,
    contextWindow: number,
    maxTokens: number,
  })
  .transform(withoutAbsent);

const stateSchema = z
  .object({
    model: z.object({ id: z.string(), provider: z.string() }).optional().catch(undefined),
    thinkingLevel: text,
    isStreaming: flag,
    isCompacting: flag,
    sessionId: text,
    /** Absent when there is nothing to resume. */
    sessionFile: text,
    sessionName: text,
    messageCount: number,
    queuedMessageCount: number,
    /** What the agent can call at this moment. Tool servers are connected a while after the start. */
    dumpTools: z
      .array(z.object({ name: z.string() }))
      .optional()
      .catch(undefined),
  })
  .transform(withoutAbsent);

/** Sums over the whole session: never what a single turn used. */
const statsSchema = z
  .object({
    sessionId: text,
    userMessages: count,
    assistantMessages: count,
    totalMessages: count,
    tokens: z.object({
      input: count,
      output: count,
      reasoning: count,
      cacheRead: count,
      cacheWrite: count,
      total: count,
    }),
    cost: count,
  })
  .transform(withoutAbsent);

export type OmpModel = z.infer<typeof modelSchema>;
export type OmpSessionState = z.infer<typeof stateSchema>;
export type OmpSessionStats = z.infer<typeof statsSchema>;

/** A model is known by provider and id together, so one that lacks either is left out. */
export function readModels(data: unknown): OmpModel[] {
  const { models } = read(
    z.object({ models: z.array(z.unknown()) }),
    data,
    'get_available_models returned no models array',
  );
  return models.flatMap((row) => modelSchema.safeParse(row).data ?? []);
}

export function readSessionState(data: unknown): OmpSessionState {
  return read(stateSchema, data, 'get_state returned no payload');
}

export function readSessionStats(data: unknown): OmpSessionStats {
  return read(statsSchema, data, 'get_session_stats returned a malformed payload');
}

export function readLastAssistantText(data: unknown): string | null {
  return z.object({ text: z.string() }).safeParse(data).data?.text ?? null;
}

function read<Output>(schema: z.ZodType<Output>, data: unknown, failure: string): Output {
  const parsed = schema.safeParse(data);
  if (!parsed.success) throw new OmpRpcProtocolError(`omp ${failure}`, { cause: parsed.error });
  return parsed.data;
}
