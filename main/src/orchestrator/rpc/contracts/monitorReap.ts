import type { ReapManifest, ReapResult, ReapSelection } from '../../../../../shared/types/reaping';

export type ReapRefusalCode =
  | 'not_found'
  /** The user's own files, or somebody else's work. */
  | 'not_reapable'
  | 'expired'
  /** Something about it has changed since, or somebody is at it already. */
  | 'stale';

type Refused = { ok: false; code: ReapRefusalCode };

export interface MonitorReapProvider {
  resolve(
    projectId: number,
    selection: ReapSelection,
    alsoDeleteBranch?: boolean,
  ): Promise<{ ok: true; manifest: ReapManifest } | Refused>;
  /** `errors` holds the results that are no success. */
  execute(manifestId: string): Promise<{ ok: true; results: ReapResult[]; errors: ReapResult[] } | Refused>;
}
