import { open } from 'node:fs/promises';
import { LineReader } from './lineReader';

/** Follows a file that another program appends to. Each line is read once, and not before it is whole. */
export class AppendedLines {
  private readonly reader = new LineReader();

  /** What stands before `offset`, in bytes, is not read. */
  constructor(
    readonly path: string,
    private offset = 0,
  ) {}

  /** What has come since the last time; null when that is nothing, or when there is no file yet. */
  async read(): Promise<string[] | null> {
    const appended = await readFrom(this.path, this.offset);
    if (!appended) return null;
    this.offset += appended.length;
    return this.reader.read(appended).filter((line) => line.trim() !== '');
  }
}

async function readFrom(path: string, offset: number): Promise<Buffer | null> {
  const file = await open(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT') return null;
    throw error;
  });
  if (!file) return null;
  try {
    const { size } = await file.stat();
    if (size <= offset) return null;
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - offset), 0, size - offset, offset);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
