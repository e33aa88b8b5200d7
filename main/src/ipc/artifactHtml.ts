/** Prototypes are pages that agents have written. They reach the window only under a policy of our own. */
import { join } from 'node:path';
import { z } from 'zod';
import {
  ARTIFACT_INTERACTIVE_CSP,
  ARTIFACT_PROTOTYPE_CSP,
  type PrototypeType,
} from '../../../shared/types/artifacts';
import type { LoggerLike } from '../../../shared/types/seams';
import type { DatabaseService } from '../database';
import {
  loadCommittedHtml,
  readPrototypePage,
  resolveArtifactCommitDir,
  safeRunId,
} from '../orchestrator/artifactSnapshots';
import { selectRun } from '../orchestrator/workflowStore';
import type { ConfigManager } from '../services/configManager';
import type { Messaging } from '../shell';
import { getHalvoranSubdirectory } from '../utils/halvoranDirectory';
import { withContentPolicy } from '../utils/injectAfterLeadingDoctype';
import { answering, answerRequests, refuse } from './requests';
import { validateInput } from './validateInput';

/**
 * The `Record` makes the compiler ask for a policy as soon as a new prototype type is added.
 */
const POLICIES: Record<PrototypeType, string> = {
  'ui-prototype': ARTIFACT_PROTOTYPE_CSP,
  'interactive-prototype': ARTIFACT_INTERACTIVE_CSP,
};

export interface ArtifactHtmlDeps {
  databaseService: Pick<DatabaseService, 'getDb' | 'getProject'>;
  configManager: Pick<ConfigManager, 'getArtifactCommitDir'>;
}

/**
 * `atype` chooses the policy and the folder in the project's store. It plays no part in finding
 * the page that the run shows now.
 */
export interface PrototypeRequest {
  runId: string;
  atype: PrototypeType;
  /** Only what was kept in the project, not what the run shows now. */
  committed?: boolean;
}

// The type becomes part of a path.
const prototypeRequest = z.object({
  runId: z.string().min(1),
  atype: z.enum(['ui-prototype', 'interactive-prototype']),
  committed: z.boolean().optional(),
});

export function registerArtifactHtmlHandlers(
  messaging: Pick<Messaging, 'handle'>,
  deps: ArtifactHtmlDeps & { logger: LoggerLike },
): void {
  answerRequests(messaging, {
    'artifacts:load-html': (request) =>
      answering(deps.logger, 'Failed to load the prototype', async () => {
        // The request comes from the page and its type is known only to the compiler, so it is
        // checked here before any path is built from it.
        const input = validateInput(prototypeRequest, request, 'artifacts:load-html');
        if (!input.ok) return refuse(input.error);
        const html = await loadCanonicalPrototypeHtml(deps, input.value);
        // Compared with `null`, so any string that was found counts as a page. The policy is added
        // here and not while loading: other callers of `loadCanonicalPrototypeHtml` get the bare
        // HTML and must add it themselves before showing it.
        return html === null
          ? refuse('This prototype has no page')
          : { success: true, data: { html: withContentPolicy(html, POLICIES[input.value.atype]) } };
      }),
  });
}

/** Null where neither the run nor the project holds a page. */
export async function loadCanonicalPrototypeHtml(
  deps: ArtifactHtmlDeps,
  { runId, atype, committed = false }: PrototypeRequest,
): Promise<string | null> {
  // The run's own page comes first and the project's copy is read only if there is none. With
  // `committed` the run's folder is not even looked at, so a newer page there cannot hide the kept
  // one.
  const shown = committed ? null : await loadRunSubtreeHtml(runId);
  return shown ?? loadCommittedStoreHtml(deps, runId, atype);
}

/**
 * The id becomes a folder name, so it goes through `safeRunId` before it is joined.
 */
function loadRunSubtreeHtml(runId: string): Promise<string | null> {
  return readPrototypePage(getHalvoranSubdirectory(join('artifacts', 'runs', safeRunId(runId))));
}

async function loadCommittedStoreHtml(
  { databaseService, configManager }: ArtifactHtmlDeps,
  runId: string,
  atype: PrototypeType,
): Promise<string | null> {
  // The way leads from the run to its project and from there to the folder on disk. An unknown run
  // and a run without a project both leave no number here and end in `null`, which the handler
  // turns into a refusal.
  const projectId = selectRun(databaseService.getDb(), runId)?.project_id;
  const project = typeof projectId === 'number' ? databaseService.getProject(projectId) : undefined;
  if (!project?.path) return null;
  const store = resolveArtifactCommitDir(project.path, configManager.getArtifactCommitDir());
  return loadCommittedHtml(store, runId, atype);
}
