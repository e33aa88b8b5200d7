import { homedir } from 'node:os';
import { z } from 'zod';
import type { ClaudeAuthStatus } from '../../../../shared/types/claudeAuth';
import { RunFailure, runToolCapture } from '../../utils/commandRunner';
import { toolInvocation } from '../../utils/windowsShim';

const STATUS_TIMEOUT_MS = 15_000;
const MAX_ANSWER_BYTES = 1024 * 1024;

const text = z.string().min(1).nullable().catch(null);
const statusSchema = z.object({
  loggedIn: z.unknown().transform((value) => value === true),
  email: text,
  subscriptionType: text,
});

/** Who is signed in to the agent; null when that cannot be known. Nothing secret is read. */
export async function probeClaudeAuthStatus(executable: string | null): Promise<ClaudeAuthStatus | null> {
  if (!executable) return null;
  try {
    return statusSchema.parse(JSON.parse(await readStatus(executable)));
  } catch {
    return null; // an agent too old for the question says something else
  }
}

async function readStatus(executable: string): Promise<string> {
  const { command, args, windowsVerbatimArguments } = toolInvocation(executable, [
    'auth',
    'status',
    '--json',
  ]);
  const limits = { timeout: STATUS_TIMEOUT_MS, maxBuffer: MAX_ANSWER_BYTES, windowsVerbatimArguments };
  try {
    return (await runToolCapture(command, homedir(), args, limits)).stdout;
  } catch (error) {
    if (error instanceof RunFailure) return error.stdout; // with nobody signed in it answers and exits with 1
    throw error;
  }
}
