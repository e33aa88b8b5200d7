/**
 * Declares for TypeScript callers what browser.mjs exports.
 */
export function findBrowser(preferred?: string): string | undefined;
export function ensureBrowser(): void;
