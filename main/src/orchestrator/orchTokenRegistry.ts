import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';

/** The processes that work for a run find its secret here, and nowhere else. */
export const ORCH_TOKEN_ENV_VAR = 'HALVORAN_ORCH_TOKEN';

const TOKEN_BYTES = 32;

/**
 * One secret per run. Any process on this computer can write a run's id into a frame on the orchestrator
 * socket; the secret proves that the run's own process wrote it. Kept in memory only, and for as long as the
 * program lives, since a run's processes may still connect long after its last turn.
 */
export class OrchTokenRegistry {
  private readonly tokens = new Map<string, string>();

  /** The same for every process of the run, whenever it starts. */
  mint(runId: string): string {
    let token = this.tokens.get(runId);
    if (!token) {
      token = randomBytes(TOKEN_BYTES).toString('hex');
      this.tokens.set(runId, token);
    }
    return token;
  }

  verify(runId: string, presented: unknown): boolean {
    const token = this.tokens.get(runId);
    return token !== undefined && typeof presented === 'string' && secretsEqual(presented, token);
  }

  has(runId: string): boolean {
    return this.tokens.has(runId);
  }

  revoke(runId: string): void {
    this.tokens.delete(runId);
  }

  clear(): void {
    this.tokens.clear();
  }
}

export const orchTokenRegistry = new OrchTokenRegistry();

export function mintOrchToken(runId: string): string {
  return orchTokenRegistry.mint(runId);
}

/** What belongs into the environment of every process that is started for the run. */
export function orchTokenEnv(runId: string): Record<typeof ORCH_TOKEN_ENV_VAR, string> {
  return { [ORCH_TOKEN_ENV_VAR]: mintOrchToken(runId) };
}

/** The token that this process itself was given. */
export function readOrchToken(): string | undefined {
  return process.env[ORCH_TOKEN_ENV_VAR] || undefined;
}

/** Takes equally long for every wrong value, whatever its length and wherever it differs. */
function secretsEqual(one: string, other: string): boolean {
  const digest = (secret: string) => createHash('sha256').update(secret).digest();
  return timingSafeEqual(digest(one), digest(other));
}
