import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelCatalog } from '../../../../../shared/types/modelCatalog';
import type { ToolDetection } from '../../../../../shared/types/onboardingDetection';
import { locateHalvoranDirectory } from '../../../utils/halvoranDirectory';
import { getShellPath } from '../../../utils/shellPath';
import { within } from '../../../utils/within';
import { TOO_SLOW } from '../cli/cliVersionProbe';
import { detectOmpAvailability, ompNotAvailableMessage } from './ompAvailability';
import { OmpRpcClient, type OmpRpcClientOptions } from './rpc';
import { DISCOVERY_LOCKDOWN } from './spawnPlan';

const KEPT_FOR_MS = 5 * 60_000;
const PROBE_TIMEOUT_MS = 30_000;

type CatalogClient = Pick<OmpRpcClient, 'start' | 'handshake' | 'getAvailableModels' | 'stop'>;

export interface OmpModelCatalogDeps {
  createClient?: (options: OmpRpcClientOptions) => CatalogClient;
  resolveExecutablePath?: () => Promise<string>;
  environment?: () => NodeJS.ProcessEnv;
  now?: () => number;
}

/** Which models the user's OMP offers: those of the vendors that somebody is signed in to. */
export class OmpModelCatalogProbe {
  private kept: { catalog: Promise<ModelCatalog>; askedAt: number } | undefined;
  private client: CatalogClient | undefined;

  constructor(private readonly deps: OmpModelCatalogDeps = {}) {}

  /** Kept for a while. Whoever asks meanwhile gets the same answer, and a failure is forgotten. */
  getCatalog(): Promise<ModelCatalog> {
    const now = (this.deps.now ?? Date.now)();
    if (this.kept && now - this.kept.askedAt < KEPT_FOR_MS) return this.kept.catalog;
    const asked = { catalog: this.ask(), askedAt: now };
    this.kept = asked;
    asked.catalog.catch(() => {
      if (this.kept === asked) this.kept = undefined;
    });
    return asked.catalog;
  }

  async shutdown(): Promise<void> {
    await this.client?.stop();
  }

  private async ask(): Promise<ModelCatalog> {
    const {
      createClient = (options) => new OmpRpcClient(options),
      resolveExecutablePath = findOmp,
      environment = () => ({ ...process.env, PATH: getShellPath() }),
    } = this.deps;
    const cwd = join(locateHalvoranDirectory(), 'omp', 'nowhere'); // OMP runs what it finds in a project
    mkdirSync(cwd, { recursive: true });
    const command = await resolveExecutablePath();
    const args = [...DISCOVERY_LOCKDOWN, '--no-lsp', '--no-session'];
    const client = createClient({ command, args, cwd, env: environment() });
    this.client = client;
    try {
      client.start();
      await within(PROBE_TIMEOUT_MS, 'omp handshake', client.handshake());
      const models = await within(PROBE_TIMEOUT_MS, 'omp get_available_models', client.getAvailableModels());
      return {
        // Several vendors offer a model of the same id.
        models: models.map(({ id, provider, name = id }) => ({
          id: `${provider}/${id}`,
          label: name,
          ompProvider: provider,
        })),
        defaultModel: null,
      };
    } finally {
      await client.stop();
      if (this.client === client) this.client = undefined;
    }
  }
}

let shared: OmpModelCatalogProbe | undefined;

/** The models belong to the computer, not to a session. */
export function getSharedOmpModelCatalogProbe(): OmpModelCatalogProbe {
  return (shared ??= new OmpModelCatalogProbe());
}

/** OMP lists the models of those vendors only that somebody is signed in to. */
export async function detectOmpAccount(): Promise<ToolDetection> {
  const { available, path = null, version = null, error } = await detectOmpAvailability();
  if (error?.includes(TOO_SLOW)) throw new Error(error); // whether it works is not known
  const runtime = { found: available, path, version };
  if (!available) {
    return { state: version ? 'wrong-version' : 'not-installed', runtime, account: { found: false } };
  }
  const { models } = await getSharedOmpModelCatalogProbe().getCatalog();
  const found = models.length > 0;
  return { state: found ? 'detected' : 'signed-out', runtime, account: { found } };
}

async function findOmp(): Promise<string> {
  const { available, path, error = '' } = await detectOmpAvailability();
  if (!available || !path) throw new Error(ompNotAvailableMessage(error));
  return path;
}
