/*
 * Turns what is known about an agent's tool into a mark, a few words and, where the person has
 * something left to do, the next step. The hook first settles the cases that need no detection
 * result, and toolState then judges the result itself.
 */
import { useQuery } from '@tanstack/react-query';
import type { AgentProvider } from '../../../shared/agents/providers';
import { CODEX_EXECUTABLE_VERSION } from '../../../shared/agents/toolVersions';
import type { ToolDetection } from '../../../shared/types/onboardingDetection';
import type { MarkKind } from '../components/basics/Mark';
import { reasonOf } from '../data/answers';
import { versionQuery } from '../updates/versionQuery';
import { toolQuery } from './agentTools';

export interface ToolState {
  mark: MarkKind;
  markLabel: string;
  version?: string | null;
  /** How it stands, in a few words. */
  note: string;
  /** What the person has to do before the agent can work. */
  step?: 'install' | 'signIn';
}

export function useToolState(provider: AgentProvider): ToolState {
  const { data, error } = useQuery(toolQuery(provider));
  // This hook stands inside the condition but runs on each render, since nothing returns before
  // it. The demonstration is answered first, so neither an error nor a pending search shows there.
  if (useQuery(versionQuery).data?.isDemo) {
    return { mark: 'done', markLabel: 'Ready', note: 'played by the demonstration' };
  }
  // Asked before the data, because a query whose refetch failed still holds its earlier answer.
  if (error) return { mark: 'idle', markLabel: 'Not known', note: reasonOf(error) };
  if (!data) return { mark: 'check', markLabel: 'Being looked for', note: 'Looking for it' };
  return toolState(data);
}

function toolState({ runtime, account }: ToolDetection): ToolState {
  const { version } = runtime;
  if (!runtime.found) {
    // A version can be known although the tool does not count as found, and it picks the note.
    const isRightVersion = version === CODEX_EXECUTABLE_VERSION; // but came another way than npm's
    const note = isRightVersion
      ? 'one more copy is needed'
      : version
        ? 'another version is needed'
        : 'not found';
    return { mark: 'idle', markLabel: 'Not here', version, note, step: 'install' };
  }
  // Signing in is asked for only once the tool is there, so at most one step is named.
  if (!account.found)
    return { mark: 'ask', markLabel: 'Needs you', version, note: 'nobody is signed in', step: 'signIn' };
  const person = account.email ?? account.account;
  return { mark: 'done', markLabel: 'Ready', version, note: person ? `signed in as ${person}` : 'signed in' };
}
