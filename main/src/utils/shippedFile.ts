import { fileURLToPath } from 'node:url';

/** In the bundle this module is part of a file that lies where these paths begin. */
const isBundled = !import.meta.url.endsWith('/utils/shippedFile.ts');

/**
 * The path of a file that ships with the program: migrations, documents, scripts. `path` counts from
 * `main/src/`; the build keeps these files at the same place beside the bundle.
 */
export function shippedFile(path: string): string {
  return fileURLToPath(new URL(isBundled ? path : `../${path}`, import.meta.url));
}
