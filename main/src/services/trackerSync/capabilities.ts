/** What is known of a tracker without a client at hand. The clients declare the same. */
import { type GatedMode, PROVIDER_ARCHIVE, type TrackerProvider } from '../../../../shared/types/trackerSync';
import type { TrackerCapabilities } from './adapterTypes';

const content = (category: boolean) => ({ title: true, description: true, priority: true, category });

export const PROVIDER_CAPABILITIES: Record<TrackerProvider, TrackerCapabilities> = {
  linear: {
    nativeParentAutoClose: false,
    selfHostedBaseUrl: false,
    idempotentCreate: true,
    contentWrite: content(false),
    archive: PROVIDER_ARCHIVE.linear,
    requiresIdReconciliation: false,
    guardedUpdates: false,
  },
  plane: {
    nativeParentAutoClose: false,
    selfHostedBaseUrl: true,
    idempotentCreate: false,
    contentWrite: content(false),
    archive: PROVIDER_ARCHIVE.plane,
    requiresIdReconciliation: false,
    guardedUpdates: false,
  },
  dart: {
    nativeParentAutoClose: false,
    selfHostedBaseUrl: false,
    idempotentCreate: false,
    contentWrite: content(true),
    archive: PROVIDER_ARCHIVE.dart,
    requiresIdReconciliation: false,
    guardedUpdates: false,
  },
  beads: {
    nativeParentAutoClose: false,
    selfHostedBaseUrl: false,
    idempotentCreate: false,
    contentWrite: content(true),
    archive: PROVIDER_ARCHIVE.beads,
    requiresIdReconciliation: true,
    guardedUpdates: true,
  },
};

/** Nobody may overwrite an issue of beads without looking, so no update is recorded that could only be sent unguarded. */
export function guardedUpdatesUnavailable(provider: TrackerProvider): boolean {
  return provider === 'beads' && !PROVIDER_CAPABILITIES[provider].guardedUpdates;
}

/** What "also cancel it in the tracker" does there. The dialog says the same beforehand. */
export function removalWriteBackAction(
  provider: TrackerProvider,
  archiveSyncMode: GatedMode,
): 'archive' | 'cancel' {
  return archiveSyncMode !== 'off' && PROVIDER_CAPABILITIES[provider].archive !== 'none'
    ? 'archive'
    : 'cancel';
}
