import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LoggerLike } from '../../../../shared/types/seams';
import { isRecord } from '../../../../shared/utils/isRecord';
import { errorMessage } from '../../utils/errorMessage';

export const VERIFY_CONFIG_RELATIVE_PATH = '.halvoran/verify.json';

/** What a project says about looking at the work of its runs. Whatever it leaves out is up to the settings. */
export interface VerifyConfigFile {
  enabled?: boolean;
  /** Any text; one that is no type of verification counts for nothing. */
  defaultType?: string;
}

/** A file that is broken counts as none. */
export async function loadVerifyConfig(
  projectPath: string,
  logger: LoggerLike,
): Promise<VerifyConfigFile | null> {
  const path = join(projectPath, VERIFY_CONFIG_RELATIVE_PATH);
  try {
    const { enabled, defaultType } = asRecord(JSON.parse(await readFile(path, 'utf8')));
    return {
      ...(typeof enabled === 'boolean' && { enabled }),
      ...(typeof defaultType === 'string' && { defaultType }),
    };
  } catch (error) {
    if (!isMissing(error)) logger.warn(`[Runs] ${path} cannot be read`, { error: errorMessage(error) });
    return null;
  }
}

function asRecord(value: unknown): Record<string, unknown> {
  if (isRecord(value)) return value;
  throw new Error('it holds no object');
}

function isMissing(error: unknown): boolean {
  return isRecord(error) && (error.code === 'ENOENT' || error.code === 'ENOTDIR');
}
