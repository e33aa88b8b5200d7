/** What a person sees of the program's state before they send a bug report. */
import { open, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  BUG_REPORT_LIMITS,
  type BugReportDiagnostics,
  type BugReportPreview,
} from '../../../../shared/types/bugReport';
import { getDevDebugLogPath } from '../../utils/devDebugLog';
import { getHalvoranSubdirectory } from '../../utils/halvoranDirectory';
import { getRecentErrors } from './recentErrors';

export function collectDiagnostics(
  input: Pick<BugReportDiagnostics, 'appVersion' | 'shellVersion' | 'environment' | 'installId'>,
): BugReportDiagnostics {
  const { appVersion, shellVersion, environment, installId } = input;
  return {
    appVersion,
    platform: process.platform,
    arch: process.arch,
    shellVersion,
    environment,
    installId,
    recentErrors: getRecentErrors(),
  };
}

/** A longer one could not be attached. */
const TAIL_MAX_BYTES = BUG_REPORT_LIMITS.logTextMax;
const TAIL_MAX_LINES = 1_000;

/**
 * The end of the newest log. Only for the person to read: no filter can make it safe to send without asking, as
 * it may hold prompts and code.
 */
export async function readLogTail(isPackaged: boolean): Promise<BugReportPreview['log']> {
  const kind = isPackaged ? 'app-log' : 'dev-debug';
  const filePath = (isPackaged ? await newestAppLogFile() : getDevDebugLogPath('backend')) ?? '';
  try {
    const text = await readTail(filePath);
    return { kind, filePath, text, unavailable: text === '' };
  } catch {
    return { kind, filePath, text: '', unavailable: true };
  }
}

export async function newestAppLogFile(): Promise<string | null> {
  try {
    const folder = getHalvoranSubdirectory('logs');
    const names = (await readdir(folder)).filter((name) => /^halvoran-.*\.log$/.test(name));
    const files = await Promise.all(
      names.map(async (name) => {
        const path = join(folder, name);
        return { path, changedMs: (await stat(path)).mtimeMs };
      }),
    );
    return files.sort((one, other) => other.changedMs - one.changedMs)[0]?.path ?? null;
  } catch {
    return null;
  }
}

async function readTail(path: string): Promise<string> {
  const file = await open(path);
  try {
    const { size } = await file.stat();
    const start = Math.max(0, size - TAIL_MAX_BYTES);
    // The file may have been cut since, so only what was read counts.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(size - start), 0, size - start, start);
    const lines = buffer.toString('utf8', 0, bytesRead).split('\n');
    if (start > 0 && lines.length > 1) lines.shift(); // it begins in the middle
    return lines.slice(-TAIL_MAX_LINES).join('\n');
  } finally {
    await file.close();
  }
}
