/*
 * Tells the page which models a provider offers. The provider's name picks a function from a
 * table, which reads the list from the source it needs, and the handler wraps the result as an
 * answer. A provider without an entry is refused by name, while an error during reading is
 * answered with its reason.
 */
import type { AgentProvider } from '../../../shared/agents';
import type { ModelCatalog } from '../../../shared/types/modelCatalog';
import type { LoggerLike } from '../../../shared/types/seams';
import type { ClaudeModelCatalogService } from '../services/claudeModelCatalogService';
import { getSharedOmpModelCatalogProbe } from '../services/panels/omp';
import { fetchPiModelCatalog } from '../services/panels/pi';
import type { Messaging } from '../shell';
import { type CodexAccess, ofProvider, requireCodex } from './providers';
import { answeringWithReason, answerRequests, refuse } from './requests';

/**
 * Only claude and codex read from what is handed in here; the entries for omp and pi take no
 * sources.
 */
export interface ModelSources extends CodexAccess {
  claudeModelCatalogService: Pick<ClaudeModelCatalogService, 'getCatalog'>;
}

/** How each provider's models are read. Whoever answers keeps the list for a while. */
export const PROVIDER_CATALOG_FETCHERS: Partial<
  Record<AgentProvider, (sources: ModelSources) => Promise<ModelCatalog>>
> = {
  claude: (sources) => sources.claudeModelCatalogService.getCatalog(),
  codex: (sources) => requireCodex(sources).getCodexModelCatalog(),
  omp: () => getSharedOmpModelCatalogProbe().getCatalog(),
  pi: () => fetchPiModelCatalog(),
};

export function registerModelHandlers(
  messaging: Pick<Messaging, 'handle'>,
  sources: ModelSources & { logger: LoggerLike },
): void {
  answerRequests(messaging, {
    'models:get-catalog': (provider) =>
      answeringWithReason(sources.logger, 'Failed to get the models', async () => {
        // The table is partial, so finding nothing is an expected case and is told apart here from
        // a fetch that fails.
        const fetchCatalog = ofProvider(PROVIDER_CATALOG_FETCHERS, provider);
        return fetchCatalog
          ? { success: true, data: await fetchCatalog(sources) }
          : refuse(`The models of "${provider}" cannot be listed`);
      }),
  });
}
