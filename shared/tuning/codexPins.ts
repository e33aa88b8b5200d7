/** What a Claude model at some effort corresponds to at Codex. */

/** Of the models that the pinned Codex offers, the quick one and the strong one. */
export const CODEX_TIER_MODELS = { luna: 'gpt-6-luna', sol: 'gpt-6.1-sol' } as const;

export const CODEX_EFFORT_LADDER = ['low', 'medium', 'high', 'xhigh'] as const;
export type CodexLadderEffort = (typeof CODEX_EFFORT_LADDER)[number];

export interface CodexPin {
  providerModel: string;
  effort: CodexLadderEffort;
}

export function codexPinForClaude(
  model: string | null | undefined,
  effort: string | null | undefined,
): CodexPin {
  const { luna, sol } = CODEX_TIER_MODELS;
  const rung = ladderIndexForClaudeEffort(effort);
  switch (model) {
    case 'sonnet':
    case 'sonnet-250k':
      return { providerModel: luna, effort: ladderRung(rung) };
    case 'haiku':
      return { providerModel: luna, effort: 'low' };
    case 'opus':
    case 'opus-250k':
      return { providerModel: sol, effort: ladderRung(rung - 1) };
    case 'fable':
      return { providerModel: sol, effort: ladderRung(rung + 1) };
    default:
      return { providerModel: luna, effort: 'medium' }; // as for Sonnet at medium effort
  }
}

/** Takes the words of every provider's scale. */
export function ladderIndexForClaudeEffort(effort: string | null | undefined): number {
  if (effort && ['none', 'off', 'minimal', 'low'].includes(effort)) return 0;
  if (effort === 'high') return 2;
  if (effort === 'xhigh' || effort === 'max') return 3;
  return 1;
}

export function ladderRung(index: number): CodexLadderEffort {
  const top = CODEX_EFFORT_LADDER.length - 1;
  return CODEX_EFFORT_LADDER[Math.min(Math.max(index, 0), top)] ?? 'medium';
}
