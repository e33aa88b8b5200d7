/** What the user reads when an agent tool is missing or dies. `tool` is the tool's display name. */
import { describeMissingInterpreter, TOO_SLOW } from './cliVersionProbe';

export interface FailureNotice {
  /** One line. */
  message: string;
  details: string;
}

/** How much of a dead process's output the notice shows, in characters. */
const SHOWN_OUTPUT = 500;

export function startupFailure(
  tool: string,
  exitCode: number | null,
  signal: number | string | null,
): FailureNotice {
  return {
    message: `${tool} failed to start (exit code: ${exitCode})`,
    details: lines(
      `This usually means ${tool} is not installed properly or not found in your PATH.`,
      '',
      'Please ensure:',
      `1. ${tool} is installed`,
      `2. The "${tool}" command is available in your terminal`,
      '3. Your PATH environment variable includes the installation directory',
      '',
      `Exit code: ${exitCode}${signal ? `, Signal: ${signal}` : ''}`,
      '',
      'You can also set a custom executable path in the Settings.',
    ),
  };
}

export function runtimeFailure(tool: string, exitCode: number | null, output: string): FailureNotice {
  return {
    message: `${tool} exited with error (exit code: ${exitCode})`,
    details: output ? lines('Last output:', lastOutput(output)) : 'No additional details available',
  };
}

/** For an agent that somebody has ended, or that has crashed. What it said last tells more, if it said anything. */
export function endedEarly(agent: string, lastWords = ''): string {
  return `${agent} ended in the middle of its work${lastWords ? `: ${lastWords}` : '. Your next message starts it again.'}`;
}

export function lastOutput(output: string): string {
  return output.slice(-SHOWN_OUTPUT);
}

/** Replaces the advice to install a tool that is installed; null when that is not the trouble. */
export function adviceIfInstalled(tool: string, error: string | undefined): string | null {
  if (error?.includes(TOO_SLOW)) {
    return `${tool} is installed, but was too slow to start. The computer may be very busy. Try again in a moment.`;
  }
  const interpreter = describeMissingInterpreter(error);
  if (!interpreter) return null;
  return lines(
    `${tool} WAS found, but the executable is a script whose interpreter "${interpreter}" is not on the spawn PATH.`,
    `The usual cause is a globally installed launcher that begins with "#!/usr/bin/env ${interpreter}" while a ` +
      `version manager provides "${interpreter}": an application started from the desktop does not inherit its PATH.`,
    `Fix by installing a native ${tool} binary, or by adding the directory containing "${interpreter}" under ` +
      'Settings → Additional paths.',
  );
}

export function unavailableDetails(tool: string, error: string, advice: string | null, path: string): string {
  const searched = `Enhanced PATH searched: ${path}`;
  if (advice) return lines(`Error: ${error}`, '', advice, '', searched);
  return lines(
    `Error: ${error}`,
    '',
    `${tool} is not installed or not found in your PATH.`,
    '',
    `Please install ${tool}:`,
    '1. Follow the installation instructions for your platform',
    `2. Verify installation by running "${tool} --version" in your terminal`,
    '',
    `If ${tool} is installed but not in your PATH:`,
    `- Add the ${tool} installation directory to your PATH environment variable`,
    '- Or set a custom executable path in Halvoran Settings',
    '',
    searched,
    `Attempted command: ${tool} --version`,
  );
}

/** Marks the error of a tool that is there, but has to be updated. */
export const TOO_OLD = 'older than the minimum supported version';

export interface ToolRemedies {
  /** As a sentence begins with it, and inside of one. */
  tool: string;
  name: string;
  command: string;
  install: string;
  update: readonly string[];
}

/** What to do about a tool of the user's own that cannot be used. */
export function ownToolUnavailable(
  error: string,
  { tool, name, command, install, update }: ToolRemedies,
): string {
  const advice = adviceIfInstalled(tool, error);
  if (advice) return lines(`Error: ${error}`, '', advice);
  const remedy = error.includes(TOO_OLD)
    ? [
        `${tool} is installed but too old for this integration. Update it with:`,
        `  ${update.join('\nor:\n  ')}`,
      ]
    : [
        `${tool} CLI is not available.`,
        '',
        `Install ${name} with:`,
        `  ${install}`,
        '',
        `Then verify \`${command} --version\` works in your shell.`,
      ];
  return lines(`Error: ${error}`, '', ...remedy);
}

function lines(...texts: string[]): string {
  return texts.join('\n');
}
