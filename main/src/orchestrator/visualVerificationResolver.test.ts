/*
 * Runs `resolveVisualVerification` over a table of choices, where the expected value is a type
 * when verification is on and `false` when it is off.
 */
import { expect, test } from 'vitest';
import { resolveVisualVerification } from './visualVerificationResolver';

test.each([
  [{}, false],
  [{ globalDefaultEnabled: false, requestedType: 'mobile-flow' }, false],
  [{ requestedEnabled: false, projectConfigEnabled: true, globalDefaultEnabled: true }, false],
  [{ requestedEnabled: true, projectConfigEnabled: false }, 'static-render-snapshot'],
  [
    { requestedEnabled: null, projectConfigEnabled: true, globalDefaultType: 'native-desktop' },
    'native-desktop',
  ],
  [
    {
      requestedEnabled: true,
      requestedType: 'photo',
      deliverable: { url: '/' },
      globalDefaultType: 'mobile-flow',
    },
    'interactive-web-behavior',
  ],
  [
    { requestedEnabled: true, projectConfigDefaultType: 'mobile-flow', deliverable: { htmlPath: 'a.html' } },
    'mobile-flow',
  ],
])('%j is verified as %s', (choice, type) => {
  const verified = resolveVisualVerification(choice);
  // A disabled result has the type null, so `??` falls through to `enabled`. In the row with
  // 'photo', that unknown type is passed over and the url of the deliverable decides before the
  // global default.
  expect(verified.type ?? verified.enabled).toBe(type);
  expect(verified.chain).toEqual(type ? ['agent'] : []);
});
