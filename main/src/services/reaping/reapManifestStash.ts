import {
  REAP_MANIFEST_TTL_MS,
  type ReapManifest,
  type ReapSelection,
} from '../../../../shared/types/reaping';
import type { FingerprintEntry } from './reapFingerprint';

export interface StashedReap {
  manifest: ReapManifest;
  fingerprint: FingerprintEntry[];
  selection: ReapSelection;
  projectId: number;
}

/** Keeps what a person is looking at, until they confirm it once or a minute has passed. */
export class ReapManifestStash {
  private readonly entries = new Map<string, StashedReap & { expiresAt: number }>();

  constructor(
    private readonly now: () => number = Date.now,
    private readonly ttlMs = REAP_MANIFEST_TTL_MS,
  ) {}

  put(entry: StashedReap): void {
    this.sweep();
    const { id } = entry.manifest;
    if (this.entries.has(id)) throw new Error(`Reap manifest id already stashed: ${id}`);
    this.entries.set(id, { ...entry, expiresAt: this.now() + this.ttlMs });
  }

  /** It is gone afterwards, whatever the answer. */
  take(id: string): { ok: true; entry: StashedReap } | { ok: false; reason: 'not_found' | 'expired' } {
    const entry = this.entries.get(id);
    if (!entry) return { ok: false, reason: 'not_found' };
    this.entries.delete(id);
    return entry.expiresAt <= this.now() ? { ok: false, reason: 'expired' } : { ok: true, entry };
  }

  private sweep(): void {
    for (const [id, { expiresAt }] of this.entries) if (expiresAt <= this.now()) this.entries.delete(id);
  }
}
