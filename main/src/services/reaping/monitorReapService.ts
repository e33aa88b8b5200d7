/*
 * Turns a selection into a manifest to confirm, and a confirmed manifest id into ended processes
 * and removed worktrees. The stash links resolve to execute: it keeps the manifest with its
 * fingerprint, selection and project. execute repeats the selection on a new snapshot, and goes on
 * if the fingerprint still matches and no other execution holds one of the targets.
 */
import {
  type ReapManifest,
  type ReapResult,
  type ReapSelection,
  reapTargetKey,
} from '../../../../shared/types/reaping';
import type { MonitorReapProvider } from '../../orchestrator/rpc/contracts/monitorReap';
import { reapFingerprintsMatch, reapIdentityFingerprint } from './reapFingerprint';
import { buildReapManifest, type ReapManifestDeps } from './reapManifest';
import { ReapManifestStash } from './reapManifestStash';
import { type ReapSnapshot, selectReapTargets } from './reapSelection';

export interface ReapExecutor {
  execute(
    manifest: ReapManifest,
    options: { alsoDeleteBranch: boolean; projectId: number },
  ): Promise<ReapResult[]>;
}

export interface MonitorReapServiceDeps {
  loadSnapshot: (projectId: number) => Promise<ReapSnapshot>;
  manifestDeps: ReapManifestDeps;
  executor: ReapExecutor;
  stash?: ReapManifestStash;
}

/** Ends processes and deletes worktrees in two steps: it says what exactly is meant, and does that once confirmed. */
export class MonitorReapService implements MonitorReapProvider {
  private readonly stash: ReapManifestStash;
  /** The keys of targets on which an execution is at work. */
  private readonly held = new Set<string>();

  constructor(private readonly deps: MonitorReapServiceDeps) {
    this.stash = deps.stash ?? new ReapManifestStash();
  }

  async resolve(
    projectId: number,
    selection: ReapSelection,
    alsoDeleteBranch = false,
  ): ReturnType<MonitorReapProvider['resolve']> {
    const snapshot = await this.deps.loadSnapshot(projectId);
    const selected = selectReapTargets(selection, snapshot);
    // A string here is a refusal code, so nothing is stashed and no id is handed out.
    if (typeof selected === 'string') return { ok: false, code: selected };
    const { manifestDeps } = this.deps;
    const manifest = await buildReapManifest(
      selection.kind,
      selected,
      snapshot,
      manifestDeps,
      alsoDeleteBranch,
    );
    const fingerprint = reapIdentityFingerprint(selected, snapshot);
    this.stash.put({ manifest, fingerprint, selection, projectId });
    return { ok: true, manifest };
  }

  async execute(manifestId: string): ReturnType<MonitorReapProvider['execute']> {
    // Taken out before the first await, so a second call with the same id gets not_found, even
    // while the first is running. A refusal further down uses up the id too.
    const taken = this.stash.take(manifestId);
    if (!taken.ok) return { ok: false, code: taken.reason };
    const { manifest, fingerprint, selection, projectId } = taken.entry;
    const snapshot = await this.deps.loadSnapshot(projectId);
    const selected = selectReapTargets(selection, snapshot);
    const isSame =
      typeof selected !== 'string' &&
      reapFingerprintsMatch(fingerprint, reapIdentityFingerprint(selected, snapshot));
    const keys = manifest.targets.map(reapTargetKey);
    // Nothing is awaited between the look and the hold.
    if (!isSame || keys.some((key) => this.held.has(key))) return { ok: false, code: 'stale' };
    for (const key of keys) this.held.add(key);
    try {
      const { alsoDeleteBranch } = manifest;
      // The executor gets the manifest as it was confirmed; the new selection merely served the
      // comparison.
      const results = await this.deps.executor.execute(manifest, { alsoDeleteBranch, projectId });
      const errors = results.filter(({ kind }) => kind === 'survived' || kind === 'failed');
      return { ok: true, results, errors };
    } finally {
      // Runs also when the executor throws; otherwise these targets would answer stale for as long
      // as this service lives.
      for (const key of keys) this.held.delete(key);
    }
  }
}
