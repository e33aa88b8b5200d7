/**
 * Codex, through its interface for programs and in its own terminal.
 *
 * Start with codexSdkManager.ts, which takes every turn.
 *   codexTurn.ts             one turn: what it puts out and how it ends
 *   codexAppServerEntry.ts   the process that has the turn, and rests until the next one
 *   codexAsks.ts             what the process asks of people
 *   codexRunConfig.ts        what process, thread and turn are started with
 *   codexUsageTracker.ts     whose tokens the process uses, counted once each
 *     codexUsageRows.ts        where they are kept
 *     codexUsageReplay.ts      the same, for runs of earlier times
 *   codexProbes.ts           who is signed in, which models there are, how much is used
 *     codexQuestion.ts         a single question to the agent itself
 *   preparedHomes.ts         lets Codex prepare its home before several start there
 *   codexExecutablePath.ts   finds the one version that can be spoken with
 *   codexAgentRoles.ts       the agents to whom a run's leader can hand work
 *   appServer/               the protocol
 *   codexPtyManager.ts       the terminal
 *
 * Imported by the program's start and by the services that ask Codex something.
 */
export {
  CODEX_EXECUTABLE_VERSION,
  prependCodexPathToEnvironment,
  resolveCodexExecutablePath,
} from './codexExecutablePath';
export { CodexPtyManager } from './codexPtyManager';
export { CodexSdkManager } from './codexSdkManager';
export { replayCodexRunUsage } from './codexUsageReplay';
