/**
 * The cloud service that a build signs in to. A release puts the maker's origins here; these names can never
 * be registered, so a build without them reaches nobody.
 */
export const CLOUD_PRODUCTION_ORIGIN = 'https://cloud.halvoran.example';
export const CLOUD_STAGING_ORIGIN = 'https://staging.cloud.halvoran.example';

/** `raw` is the user's setting. It counts in development builds only: "staging", "production" or an address. */
export function resolveCloudOrigin(raw: unknown, devBuild: boolean): string {
  if (!devBuild || raw === 'production') return CLOUD_PRODUCTION_ORIGIN;
  const url = typeof raw === 'string' && URL.canParse(raw) ? new URL(raw) : null;
  return url && isBareOrigin(url) && isTrustedTransport(url) ? url.origin : CLOUD_STAGING_ORIGIN;
}

export function isStagingOrigin(origin: string): boolean {
  return origin === CLOUD_STAGING_ORIGIN;
}

function isBareOrigin({ username, password, pathname, search, hash }: URL): boolean {
  return !username && !password && !search && !hash && (pathname === '' || pathname === '/');
}

/** Plain http is for a cloud service that runs on this computer. */
function isTrustedTransport({ protocol, hostname, port }: URL): boolean {
  return protocol === 'https:' || (protocol === 'http:' && hostname === '127.0.0.1' && port !== '');
}
