/*
 * Answers which cloud origin applies, as resolveCloudOrigin decides it. In a development build it
 * also warns, once for each value, when a stored override was not followed.
 */
import { resolveCloudOrigin } from '../../../../shared/types/cloudOrigins';
import type { LoggerLike } from '../../../../shared/types/seams';

/** The setting is read all the time; each value that does not count is worth one warning. */
const reported = new Set<string>();

export function readCloudOrigin(stored: unknown, isDevBuild: boolean, logger: LoggerLike): string {
  const origin = resolveCloudOrigin(stored, isDevBuild);
  const isOverride = stored != null && !['', 'staging', 'production'].includes(String(stored));
  // Compared by origin, so a stored URL that differs from the answer only by a path brings no
  // warning.
  if (!isDevBuild || !isOverride || originOf(stored) === origin) return origin;
  const value = typeof stored === 'string' ? stored : JSON.stringify(stored);
  if (!reported.has(value)) {
    reported.add(value);
    logger.warn('[ConfigManager] Ignoring unsupported cloud.origin override; using the staging origin');
  }
  return origin;
}

function originOf(value: unknown): string | undefined {
  return typeof value === 'string' && URL.canParse(value) ? new URL(value).origin : undefined;
}
