import { expect, test, vi } from 'vitest';
import type { AgentRuntime } from '../../../../shared/agents';
import type { CliSubstrate } from '../../../../shared/types/executionModel';
import type { ToolPanel } from '../../../../shared/types/panels';
import { createStopSessionAgents } from './sessionAgents';

const panel = (id: string, type: ToolPanel['type'], substrate?: CliSubstrate) =>
  ({ id, type, substrate }) as ToolPanel;

/**
 * Builds the function under test with its managers. An entry reads like 'codex chat', the manager
 * and then the tab, or 'run gate' when the agent was ended by its run.
 */
function stopper() {
  const stopped: string[] = [];
  const manager = (name: string) => ({ stopPanel: async (id: string) => void stopped.push(`${name} ${id}`) });
  const managers = {
    claudeCodeManager: manager('claude'),
    interactiveCliManager: manager('claude terminal'),
    codexSdkManager: manager('codex'),
    piPtyManager: manager('pi terminal'),
  };
  const killLiveSession = async (runId: string) => void stopped.push(`run ${runId}`);
  return { stopped, managers, stop: createStopSessionAgents({ ...managers, killLiveSession }) };
}

// In the second row the tab's own transport beats that of its session. The last runtime has no
// manager here, so its agent is ended through chat_run_id.
test.each<[AgentRuntime, CliSubstrate | null, own: CliSubstrate | undefined, stopped: string[]]>([
  ['claude-sdk', 'sdk', undefined, ['claude chat']],
  ['claude-sdk', 'sdk', 'interactive', ['claude terminal chat']],
  ['codex-sdk', 'sdk', undefined, ['codex chat']],
  ['pi-pty', null, undefined, ['pi terminal chat']],
  ['omp-pty', 'interactive', undefined, ['run gate']],
])(
  'a chat on %s (%s) with the transport %s is stopped where it runs',
  async (runtime, substrate, own, names) => {
    const { stop, stopped } = stopper();
    const session = { agent_runtime: runtime, substrate, chat_run_id: 'gate' };
    // The terminal tab is no chat, so it must not show up in the list.
    await stop(session, [panel('terminal', 'terminal'), panel('chat', 'claude', own)]);
    expect(stopped).toEqual(names);
  },
);

test('an agent that cannot be stopped keeps no other from its end', async () => {
  const { stop, stopped, managers } = stopper();
  // This works after the function was built, because it holds the same manager objects and looks
  // stopPanel up only when it is called.
  vi.spyOn(managers.claudeCodeManager, 'stopPanel').mockRejectedValue(new Error('It hangs.'));
  const session = { agent_runtime: 'claude-sdk', substrate: 'sdk', chat_run_id: null } as const;
  const chats = [panel('one', 'claude'), panel('two', 'claude', 'interactive')];
  await expect(stop(session, chats)).rejects.toThrow('It hangs.');
  // The rejection arrives only after the second tab's agent has been stopped.
  expect(stopped).toEqual(['claude terminal two']);
});
