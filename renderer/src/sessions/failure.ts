import { classifyErrorPattern, parseLimitResetDelayMs, reasonInWords } from '../../../shared/agents/failures';
import { timeOfDay } from '../components/time';

interface FailureInWords {
  /** What has happened: "Claude has used its limit". */
  question: string;
  /** What the person can do, and what became of the work. */
  about: string;
}

export const isSignedOut = (error: string | undefined): boolean =>
  classifyErrorPattern(error).startsWith('auth-');

/** What an agent says of its failure, for the conversation. A lost connection tells what to do, and only then how the agent's tool names it. */
export function noticeInWords(reason: string): string {
  if (!classifyErrorPattern(reason).startsWith('net-')) return reason;
  return `The model cannot be reached. Try again once the network is back. (${reason})`;
}

/** Why an agent has stopped early. What it said itself stands in the conversation. */
export function failureInWords(agent: string, error: string | undefined, now: number): FailureInWords {
  const told = (question: string, advice: string) => ({ question, about: `${advice} Nothing is lost.` });
  switch (classifyErrorPattern(error)) {
    case 'usage-limit-reached':
    case 'limit-verb-first': {
      const delayMs = parseLimitResetDelayMs(error, now);
      const opens =
        delayMs === null ? 'It opens again by itself.' : `It opens again at ${timeOfDay(now + delayMs)}.`;
      return told(`${agent} has used its limit`, opens);
    }
    case 'usage-exhausted':
      return told(`${agent} has no credit left`, 'Add some to its account, then try again.');
    case 'rate-limited':
      return told(`${agent} has asked its model too often`, 'Try again in a few minutes.');
    case 'overloaded':
      return told(`The model of ${agent} is overloaded`, 'That mostly passes within minutes.');
    case 'server-error':
      return told(`The model of ${agent} has a fault`, 'That mostly passes within minutes.');
    case 'auth-failure':
    case 'auth-failed-to-authenticate':
      return told(`${agent} is not signed in`, 'Sign in, then try again.');
    case 'net-connection-closed':
    case 'net-unreachable':
      return told(`${agent} does not reach its model`, 'Try again once the network is back.');
    case 'binary-missing':
      return told(`${agent} is not installed`, 'Settings tell how to install it.');
    default:
      return {
        question: `${agent} could not go on`,
        about: error ? reasonInWords(error) : 'The conversation tells why. Nothing is lost.',
      };
  }
}
