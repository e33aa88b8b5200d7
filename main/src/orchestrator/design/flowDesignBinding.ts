import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import type { DatabaseLike, LoggerLike } from '../../../../shared/types/seams';
import { statement } from '../../database/statement';
import { errorMessage } from '../../utils/errorMessage';
import { replaceFile } from '../../utils/replaceFile';
import type { ArtifactRouter, CurrentPrototype } from '../artifactRouter';
import type { IdeaComponentRouter } from '../ideaComponents/ideaComponentRouter';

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
      await completePrototype(deps, binding, idea?.version);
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
    const now = new Date().toISOString();
    supersede(db).run(now, ideaId);
    const id = `apd_${randomBytes(10).toString('hex')}`;
    insert(db).run({ id, ideaId, projectId, artifactId, revision, path, now, runId });
    return undefined;
  })();
}

const currentDesign = statement<
  [ideaId: string],
  { source: string; runId: string | null; revision: number }
>(`
  SELECT source, source_run_id AS runId, prototype_revision AS revision
  FROM approved_designs WHERE idea_id = ? AND superseded_at IS NULL`);

function reasonToKeep(
  db: DatabaseLike,
  { runId, ideaId }: Binding,
  revision: number,
): SkipReason | undefined {
  const current = currentDesign(db).get(ideaId);
  if (current?.source === 'design-mode') return 'designed-in-design-mode';
  const isSame = current?.runId === runId && current.revision === revision;
  return isSame ? 'already-bound' : undefined;
}

const supersede = statement<[now: string, ideaId: string]>(
  'UPDATE approved_designs SET superseded_at = ? WHERE idea_id = ? AND superseded_at IS NULL',
);

const insert = statement<
  [
    {
      id: string;
      ideaId: string;
      projectId: number;
      artifactId: string;
      revision: number;
      path: string;
      now: string;
      runId: string;
    },
  ]
>(`
  INSERT INTO approved_designs (id, idea_id, project_id, draft_revision, prototype_artifact_id, prototype_revision,
    snapshot_path, approved_at, source, source_run_id)
  VALUES (@id, @ideaId, @projectId, 0, @artifactId, @revision, @path, @now, 'flow', @runId)`);

async function completePrototype(
  { ideaComponentRouter, logger }: FlowDesignBindingDeps,
  { runId, projectId, ideaId }: Binding,
  version: number | undefined,
): Promise<void> {
  try {
    await ideaComponentRouter?.applyChange(projectId, {
      op: 'set-component-state',
      ideaId,
      component: 'prototype',
      state: 'complete',
      source: 'flow',
      sourceRunId: runId,
      builtAgainstVersion: version ?? null,
    });
  } catch (error) {
    const context = { runId, ideaId, error: errorMessage(error) };
    logger?.warn('[flowDesignBinding] idea-component ledger stamp failed (bind already committed)', context);
  }
}
