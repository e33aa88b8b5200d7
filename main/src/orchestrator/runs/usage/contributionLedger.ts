import { type ModelTokens, noTokens, plus, sumOfAll, type Tokens } from './tokens';

export interface Contribution extends Tokens {
  /** "YYYY-MM-DD", in UTC. */
  day: string;
  model: string;
  inWindow: boolean;
  assistantMessageCount: number;
}

export interface LedgerRow {
  createdAt: string;
  /** Whether a chart over some days shows it. */
  inWindow?: boolean;
}

/** What a run has used: in all, by model, and by day. */
export class ContributionLedger {
  total = noTokens();
  assistantMessageCount = 0;
  readonly perModel: ModelTokens = new Map();
  private readonly entries = new Map<string, Contribution>();

  add(row: LedgerRow, model: string, tokens: Tokens, messages: number, inPerModel = true): void {
    const hasTokens = sumOfAll(tokens) > 0;
    if (!hasTokens && messages === 0) return;
    this.total = plus(this.total, tokens);
    this.assistantMessageCount += messages;
    if (inPerModel && hasTokens) {
      this.perModel.set(model, plus(this.perModel.get(model) ?? noTokens(), tokens));
    }
    const day = row.createdAt.slice(0, 10);
    const inWindow = row.inWindow ?? true;
    const key = `${day} ${inWindow} ${model}`;
    const entry = this.entries.get(key) ?? { day, model, inWindow, assistantMessageCount: 0, ...noTokens() };
    const assistantMessageCount = entry.assistantMessageCount + messages;
    this.entries.set(key, { ...entry, ...plus(entry, tokens), assistantMessageCount });
  }

  /** In the order in which they began. */
  contributions(): Contribution[] {
    return [...this.entries.values()];
  }
}
