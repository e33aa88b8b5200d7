/** For builds that nobody is to get. True when the checks are switched off, which it says aloud. */
export function areBundleChecksSkipped(): boolean {
  if (process.env.HALVORAN_SKIP_BUNDLE_CHECKS !== '1') return false;
  console.warn(
    'HALVORAN_SKIP_BUNDLE_CHECKS=1: the bundle is not verified. Do not ship an artifact produced with this set.',
  );
  return true;
}
