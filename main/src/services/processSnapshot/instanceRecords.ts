/** Reads the records by which instances of the program tell that they run. See utils/instanceRecord.ts. */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';

const recordSchema = z.object({ instanceId: z.string().min(1), pid: z.int(), startedAt: z.string() });

export type InstanceRecord = z.infer<typeof recordSchema>;

export interface InstanceRecords {
  records: InstanceRecord[];
  /** Something could not be read, so there may be instances that we do not know. */
  incomplete: boolean;
}

/** The records in the `instances` folder of a data directory. Never rejects. */
export async function scanInstanceRecords(folder: string): Promise<InstanceRecords> {
  let names: string[];
  try {
    names = await readdir(folder);
  } catch (error) {
    return { records: [], incomplete: !isMissing(error) };
  }
  const scan: InstanceRecords = { records: [], incomplete: false };
  for (const name of names.filter((one) => one.endsWith('.json'))) {
    try {
      scan.records.push(recordSchema.parse(JSON.parse(await readFile(join(folder, name), 'utf8'))));
    } catch (error) {
      if (!isMissing(error)) scan.incomplete = true; // otherwise that instance has just quit
    }
  }
  return scan;
}

function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && error.code === 'ENOENT';
}
