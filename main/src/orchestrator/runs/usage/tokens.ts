import { isRecord } from '../../../../../shared/utils/isRecord';

/** Whole numbers. Together, input and output are "the tokens"; what the cache served is never added to them. */
export interface Tokens {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
}

export const TOKEN_KINDS = [
  'inputTokens',
  'outputTokens',
  'cacheReadTokens',
  'cacheCreationTokens',
] as const satisfies readonly (keyof Tokens)[];

export const noTokens = (): Tokens => tokensOf(() => 0);

export function tokensOf(countOf: (kind: keyof Tokens) => number): Tokens {
  return {
    inputTokens: countOf('inputTokens'),
    outputTokens: countOf('outputTokens'),
    cacheReadTokens: countOf('cacheReadTokens'),
    cacheCreationTokens: countOf('cacheCreationTokens'),
  };
}

export function plus(one: Tokens, other: Tokens): Tokens {
  return tokensOf((kind) => one[kind] + other[kind]);
}

/** Of all kinds, for comparing what was counted with what was counted before. */
export function sumOfAll(tokens: Tokens): number {
  return TOKEN_KINDS.reduce((sum, kind) => sum + tokens[kind], 0);
}

/** As agents report the usage of one message or query. */
export function readUsage(usage: Record<string, unknown>): Tokens {
  return {
    inputTokens: count(usage['input_tokens']),
    outputTokens: count(usage['output_tokens']),
    cacheReadTokens: count(usage['cache_read_input_tokens']),
    cacheCreationTokens: count(usage['cache_creation_input_tokens']),
  };
}

export type ModelTokens = Map<string, Tokens>;

/** The counters of a Claude process by model. Null when they cannot be read as a whole. */
export function parseModelUsage(payload: Record<string, unknown>): ModelTokens | null {
  const { modelUsage } = payload;
  if (!isRecord(modelUsage)) return null;
  const reading: ModelTokens = new Map();
  for (const [name, entry] of Object.entries(modelUsage)) {
    if (!isRecord(entry)) return null;
    // The name may also tell the size of its context window.
    const model = filled(entry['canonicalModel']) ?? filled(name) ?? UNKNOWN_MODEL;
    const tokens = {
      inputTokens: count(entry['inputTokens']),
      outputTokens: count(entry['outputTokens']),
      cacheReadTokens: count(entry['cacheReadInputTokens']),
      cacheCreationTokens: count(entry['cacheCreationInputTokens']),
    };
    reading.set(model, plus(reading.get(model) ?? noTokens(), tokens));
  }
  return reading.size > 0 ? reading : null;
}

export function sumOfModels(reading: ModelTokens): Tokens {
  return [...reading.values()].reduce(plus, noTokens());
}

/** For usage that names no model. */
export const UNKNOWN_MODEL = 'unknown';

function count(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0 ? Math.floor(value) : 0;
}

export function filled(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value.trim() : undefined;
}

/** Whole parts that add up to the total. What is left over goes to the largest fractions. */
export function apportion(total: number, weights: ReadonlyMap<string, number>): Map<string, number> {
  const sum = [...weights.values()].reduce((so, weight) => so + weight, 0);
  if (total <= 0 || sum <= 0) return new Map([...weights.keys()].map((key) => [key, 0]));
  const shares = [...weights].map(([key, weight]) => {
    const exact = (total * weight) / sum;
    return { key, whole: Math.floor(exact), fraction: exact - Math.floor(exact) };
  });
  const byFraction = shares.toSorted((one, other) => other.fraction - one.fraction);
  let missing = total - shares.reduce((so, { whole }) => so + whole, 0);
  for (let place = 0; missing > 0; place = (place + 1) % byFraction.length, missing--) {
    byFraction[place]!.whole += 1;
  }
  return new Map(shares.map(({ key, whole }) => [key, whole]));
}

export function apportionTokens(tokens: Tokens, weights: ReadonlyMap<string, number>): ModelTokens {
  const parts = new Map(TOKEN_KINDS.map((kind) => [kind, apportion(tokens[kind], weights)]));
  return new Map([...weights.keys()].map((key) => [key, tokensOf((kind) => parts.get(kind)!.get(key)!)]));
}
