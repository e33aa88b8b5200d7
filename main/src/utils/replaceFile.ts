import { mkdir, open, rename } from 'node:fs/promises';
import { dirname } from 'node:path';

/** The file holds either its old or its new content, whenever the process or the computer stops. */
export async function replaceFile(path: string, content: string | Uint8Array): Promise<void> {
  const unfinished = `${path}.tmp`;
  await mkdir(dirname(path), { recursive: true });
  const file = await open(unfinished, 'w');
  try {
    await file.writeFile(content);
    await file.sync();
  } finally {
    await file.close();
  }
  await rename(unfinished, path);
}
