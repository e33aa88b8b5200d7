import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { LoggerLike } from '../../../../../../shared/types/seams';
import { isRecord } from '../../../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../../../shared/utils/parsedJson';

const ENDING = '.jsonl';

export function listTranscripts(directory: string): string[] {
  try {
    return readdirSync(directory).filter((name) => name.endsWith(ENDING));
  } catch {
    return []; // the agent makes the folder with its first conversation
  }
}

/** The agent's own id of the conversation, by which it names the file. */
export function sessionUuidOf(fileName: string): string {
  return basename(fileName, ENDING);
}

/** Whether the conversation is held in the folder. Its first lines do not say, so a new file may not tell yet. */
export function isTranscriptOf(
  directory: string,
  fileName: string,
  worktreePath: string,
  logger: LoggerLike,
): boolean {
  const first = linesOf(join(directory, fileName)).find((line) => typeof line['cwd'] === 'string');
  if (first?.['cwd'] !== worktreePath) return false;
  const { sessionId } = first;
  const named = sessionUuidOf(fileName);
  if (typeof sessionId === 'string' && sessionId !== named) {
    logger.debug(`[Halvoran Transcript] sessionId/basename mismatch: ${sessionId} vs ${named}`);
  }
  return true;
}

function linesOf(path: string): Record<string, unknown>[] {
  try {
    return readFileSync(path, 'utf8').split('\n').map(parsedJson).filter(isRecord);
  } catch {
    return [];
  }
}
