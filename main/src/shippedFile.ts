import { fileURLToPath } from 'node:url';

/**
 * The path of a file that ships with the program: migrations, documents, scripts. `path` counts from
 * `main/src/`; the build keeps these files at the same place beside the bundle.
 */
export function shippedFile(path: string): string {
  return fileURLToPath(new URL(path, import.meta.url));
}
