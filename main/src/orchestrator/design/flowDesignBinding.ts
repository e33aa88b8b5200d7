import { join } from 'node:path';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { replaceFile } from '../../utils/replaceFile';
import type { ArtifactRouter, CurrentPrototype } from '../artifactRouter';
import type { IdeaComponentRouter } from '../ideaComponents/ideaComponentRouter';
import { listRunOwnedOrBatchIdeaIds } from '../runEntityOwnership';
import { getCurrentApprovedDesign, publishApprovedDesign } from './approvedDesigns';
import { completePrototype } from './completePrototype';

export interface FlowDesignBindingDeps {
  db: DatabaseLike;
  artifacts: Pick<ArtifactRouter, 'findCurrentPrototype'>;
  /** Null when the page is gone. */
  loadPrototypeHtml: (prototype: CurrentPrototype) => Promise<string | null>;
  /** Holds a folder for each idea. */
  snapshotBaseDir: string;
  ideaComponentRouter?: Pick<IdeaComponentRouter, 'applyChange'>;
  logger?: LoggerLike;
}

type SkipReason =
  | 'unknown-idea'
  | 'no-prototype-artifact'
  | 'no-prototype-page'
  | 'already-bound'
  /** Somebody has worked on it by hand, which no run may undo. */
  | 'designed-in-design-mode';

export interface FlowDesignBinding {
  bound: string[];
  skipped: { ideaId: string; reason: SkipReason }[];
}

interface Binding {
  runId: string;
  projectId: number;
  ideaId: string;
}

const ideaById = statement<[id: string, projectId: number], { version: number }>(
  'SELECT version FROM ideas WHERE id = ? AND project_id = ?',
);

/**
 * Makes the prototype of a run the approved design of these ideas, as it looks now: what becomes of the prototype
 * later changes no design.
 */
export async function bindApprovedDesignsForRun(
  deps: FlowDesignBindingDeps,
  { runId, projectId, ideaIds }: { runId: string; projectId: number; ideaIds: readonly string[] },
): Promise<FlowDesignBinding> {
  const prototype = await deps.artifacts.findCurrentPrototype([runId]);
  const html = prototype && (await deps.loadPrototypeHtml(prototype));
  const result: FlowDesignBinding = { bound: [], skipped: [] };
  for (const ideaId of ideaIds) {
    const binding = { runId, projectId, ideaId };
    const idea = ideaById(deps.db).get(ideaId, projectId);
    let reason: SkipReason | undefined;
    if (!idea) reason = 'unknown-idea';
    else if (!prototype) reason = 'no-prototype-artifact';
    else if (html === null) reason = 'no-prototype-page';
    else reason = await bind(deps, { ...binding, prototype }, html);
    if (reason) {
      result.skipped.push({ ideaId, reason });
    } else {
      result.bound.push(ideaId);
      const builtAgainstVersion = idea?.version ?? null;
      await completePrototype(deps, { projectId, ideaId, sourceRunId: runId, builtAgainstVersion });
    }
  }
  return result;
}

/** Answers why the idea keeps the design that it has, if so. */
async function bind(
  { db, snapshotBaseDir }: FlowDesignBindingDeps,
  binding: Binding & { prototype: CurrentPrototype },
  html: string,
): Promise<SkipReason | undefined> {
  const { runId, projectId, ideaId, prototype } = binding;
  const { artifactId, revision } = prototype;
  const kept = reasonToKeep(db, binding, revision);
  if (kept) return kept;
  const path = join(snapshotBaseDir, ideaId, `flow-${runId}.html`);
  await replaceFile(path, html);
  return db.transaction(() => {
    const reason = reasonToKeep(db, binding, revision); // somebody may have approved another one meanwhile
    if (reason) return reason;
    publishApprovedDesign(db, {
      ...{ ideaId, projectId },
      handoffId: null,
      sessionId: null,
      draftRevision: 0,
      prototypeArtifactId: artifactId,
      prototypeRevision: revision,
      snapshotPath: path,
      approvedAt: new Date().toISOString(),
      source: 'flow',
      sourceRunId: runId,
    });
    return undefined;
  })();
}

function reasonToKeep(
  db: DatabaseLike,
  { runId, ideaId }: Binding,
  revision: number,
): SkipReason | undefined {
  const current = getCurrentApprovedDesign(db, ideaId);
  if (current?.source === 'design-mode') return 'designed-in-design-mode';
  const isSame = current?.sourceRunId === runId && current.prototypeRevision === revision;
  return isSame ? 'already-bound' : undefined;
}

/** The idea that the run's prototype belongs to. Null when that could be several or none. */
export function resolveReopenIdeaId(db: DatabaseLike, runId: string): string | null {
  const [ideaId = null, ...others] = listRunOwnedOrBatchIdeaIds(db, runId);
  return others.length === 0 ? ideaId : null;
}
