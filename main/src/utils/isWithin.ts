import { sep } from 'node:path';

/** Whether a path is `folder` or lies in it. Both are absolute and have their links resolved. */
export function isWithin(path: string, folder: string): boolean {
  // With the separator, or a sibling whose name merely begins like the folder's would be inside.
  return path === folder || path.startsWith(folder.endsWith(sep) ? folder : folder + sep);
}
