import { createRequire } from 'node:module';

const require = createRequire(import.meta.url);

/** Loading them takes a tenth of a second, which a start that reports nothing should not pay. */
export function loadSentry(): typeof import('@sentry/node') {
  return require('@sentry/node');
}

export function loadSentryCore(): typeof import('@sentry/core') {
  return require('@sentry/core');
}
