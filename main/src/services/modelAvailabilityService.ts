import { EventEmitter } from 'node:events';
import { GUARDED_MODELS, guardedModelByConcreteId } from '../../../shared/agents';
import {
  type ModelAvailabilityEntry,
  type ModelAvailabilitySnapshot,
  nothingKnownOfModels,
} from '../../../shared/types/modelAvailability';
import type { LoggerLike } from '../../../shared/types/seams';
import { emitGuarded } from '../orchestrator/rpc/events';
import { errorMessage } from '../utils/errorMessage';

const PROBE_TIMEOUT_MS = 8000;
const PUBLIC_API = 'https://api.anthropic.com';
const API_VERSION = '2023-06-01';
const OAUTH_BETA = 'oauth-2025-04-20';

export interface ModelAvailabilityOptions {
  logger?: LoggerLike;
  /** Whether nobody outside may hear of this run, as of a demonstration. */
  isOffline?: () => boolean;
  fetchImpl?: typeof fetch;
  now?: () => number;
}

/**
 * Knows which of the models that can be withdrawn the user has. It learns from the vendor's list of models, and
 * from turns that fail; what it knows lasts as long as the program runs. Tells of each change.
 */
export class ModelAvailabilityService extends EventEmitter<{ changed: [ModelAvailabilitySnapshot] }> {
  private static instance: ModelAvailabilityService | undefined;

  static initialize(options: ModelAvailabilityOptions = {}): ModelAvailabilityService {
    ModelAvailabilityService.instance = new ModelAvailabilityService(options);
    return ModelAvailabilityService.instance;
  }

  static tryGetInstance(): ModelAvailabilityService | undefined {
    return ModelAvailabilityService.instance;
  }

  private readonly entries = new Map(Object.entries(nothingKnownOfModels()));
  private readonly logger: LoggerLike;
  private readonly isOffline: () => boolean;
  private readonly fetchImpl: typeof fetch;
  private readonly now: () => number;

  private constructor(options: ModelAvailabilityOptions) {
    const { logger = console, isOffline = () => false, fetchImpl = fetch, now = Date.now } = options;
    super();
    this.setMaxListeners(0);
    this.logger = logger;
    this.isOffline = isOffline;
    this.fetchImpl = fetchImpl;
    this.now = now;
  }

  isUsable(modelId: string | null | undefined): boolean {
    const guarded = modelId && guardedModelByConcreteId(modelId);
    return !guarded || this.entries.get(guarded.concreteId)?.status !== 'unavailable';
  }

  snapshot(): ModelAvailabilitySnapshot {
    return Object.fromEntries([...this.entries].map(([id, entry]) => [id, { ...entry }]));
  }

  markAvailable(concreteId: string): void {
    this.mark(concreteId, 'available', null);
  }

  markUnavailable(concreteId: string, reason: string): void {
    this.mark(concreteId, 'unavailable', reason);
  }

  private mark(id: string, status: ModelAvailabilityEntry['status'], reason: string | null): void {
    const guarded = guardedModelByConcreteId(id);
    if (!guarded) return;
    const { concreteId, label, fallbackAlias } = guarded;
    const previous = this.entries.get(concreteId)?.status;
    this.entries.set(concreteId, { concreteId, status, reason, checkedAt: this.now() });
    if (status === previous) return;
    const what = `[ModelAvailability] ${label} (${concreteId}) marked ${status}`;
    if (status === 'available') this.logger.info(`${what}.`);
    else
      this.logger.warn(`${what}${reason ? `: ${reason}` : ''}; spawns will fall back to ${fallbackAlias}.`);
    emitGuarded(this, 'changed', this.snapshot());
  }

  /** Asks the vendor about every guarded model. Never rejects; without a clear answer nothing changes. */
  async refresh(): Promise<void> {
    if (this.isOffline()) return;
    const credential = apiCredential(process.env);
    if (!credential) {
      this.logger.debug('[ModelAvailability] no Anthropic credential in env; skipping probe (optimistic).');
      return;
    }
    await Promise.all(GUARDED_MODELS.map(({ concreteId }) => this.probe(concreteId, credential)));
  }

  private async probe(concreteId: string, { baseUrl, headers }: ApiCredential): Promise<void> {
    const isUnchanged = (why: string) =>
      this.logger.debug(`[ModelAvailability] probe for ${concreteId} ${why}; leaving status unchanged.`);
    try {
      const url = `${baseUrl}/v1/models/${encodeURIComponent(concreteId)}`;
      const answer = await this.fetchImpl(url, { headers, signal: AbortSignal.timeout(PROBE_TIMEOUT_MS) });
      if (answer.ok) this.markAvailable(concreteId);
      else if (answer.status === 404) this.markUnavailable(concreteId, '404');
      // Anything else, a refusal too, may concern this key alone; runs use the login of the agent tool.
      else isUnchanged(`returned ${answer.status}`);
    } catch (error) {
      isUnchanged(`failed (${errorMessage(error)})`);
    }
  }
}

/** True before the start has come so far. */
export function isModelUsable(concreteId: string): boolean {
  return ModelAvailabilityService.tryGetInstance()?.isUsable(concreteId) ?? true;
}

const MODEL_IS_GONE =
  /not[ _-]?found|does not exist|not available|unavailable|invalid[ _-]?model|model.*invalid|unsupported|does not support|not supported|or newer is required|access|permission|forbidden|deprecated|retired|\b40[34]\b/s;

/** Whether the text of a failure blames the model. It has to name it, as an ordinary tool failure never does. */
export function isModelUnavailableError(message: string): boolean {
  const text = message.toLowerCase();
  return text.includes('model') && MODEL_IS_GONE.test(text);
}

interface ApiCredential {
  baseUrl: string;
  headers: Record<string, string>;
}

/** Null without one: the login of the agent tool is its own. */
function apiCredential(env: NodeJS.ProcessEnv): ApiCredential | null {
  const baseUrl = (env.ANTHROPIC_BASE_URL?.trim() || PUBLIC_API).replace(/\/+$/, '');
  const key = env.ANTHROPIC_API_KEY?.trim();
  const token = env.ANTHROPIC_AUTH_TOKEN?.trim();
  const common = { 'anthropic-version': API_VERSION };
  if (key) return { baseUrl, headers: { ...common, 'x-api-key': key } };
  if (!token) return null;
  return { baseUrl, headers: { ...common, Authorization: `Bearer ${token}`, 'anthropic-beta': OAUTH_BETA } };
}
