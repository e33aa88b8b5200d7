/*
 * Runs terminal agents against a model with scripted answers and follows them from start to end.
 * The tests look at a lane from several sides: what was said, how many turns began and ended, what
 * the database remembers and which processes run. Most waits poll for a state, since the agent
 * works in a process of its own.
 */
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { terminalLane } from '../../../../../../test/agents/terminalLane';
import { eventually } from '../../../../../../test/builders';
import type { ScriptedBlock } from '../../../../../../test/model/scriptedModel';
import { ApprovalRouter } from '../../../../orchestrator/approvalRouter';
import { registerRunTool } from '../../../../orchestrator/mcpServer';
import { mintOrchToken } from '../../../../orchestrator/orchTokenRegistry';

/**
 * A scripted reply that consists of a single tool call.
 */
const tool = (name: string, input: Record<string, unknown>): ScriptedBlock[] => [
  { type: 'tool', name, input },
];

test('the conversation that the terminal shows is the one that is followed and taken up again', async () => {
  // The answer names the words that the request holds as whole quoted strings, which shows how
  // much of the talk the agent still knows. An earlier "answer to first" does not count as
  // "first", because no quote stands right before the word.
  const lane = await terminalLane(({ body }) => {
    const heard = JSON.stringify(body.messages);
    return `answer to ${['first', 'second', 'third'].filter((word) => heard.includes(`"${word}"`))}`;
  });
  const { manager, sessions, session } = lane;
  const stored = () => sessions.getDbSession(session.id)?.claude_session_id;
  const left = lane.open('first');
  await eventually(lane.said).toHaveLength(2);
  const first = stored();
  manager.relayUserTurn('panel', '/clear');
  // The new id has to be there before the next prompt, or "second" could still land in the old
  // conversation.
  await eventually(() => manager.interactiveRuns.get('panel')?.conversation.id).not.toBe(first);
  expect(manager.hasTurnInFlightForSession(session.id)).toBe(false);
  manager.relayUserTurn('panel', 'second');
  await eventually(() => lane.said().at(-1)).toBe('answer to second');
  const second = stored();
  await manager.stopPanel('panel');
  await left; // whoever stops an agent need not hear that it failed
  // What was said before is cut off, so that only the resumed agent's lines are compared.
  const before = lane.said().length;

  // The answer "second,third" proves that the resumed conversation was loaded, and the missing
  // "first" that it is the one begun after /clear.
  void lane.open('third', { resume: second! });
  await eventually(() => lane.said().slice(before)).toEqual(['third', 'answer to second,third']);
  expect(stored()).toBe(second);
});

test('stopping an agent is no failure, its own end with an error is one', async () => {
  const lane = await terminalLane(() => 'hello');
  const { manager, events, git } = lane;
  const stopped = lane.open('go');
  await eventually(lane.turns).toEqual([1, 1]);
  // One panel holds one agent, and the refused second start leaves the first one running.
  await expect(lane.open('again')).rejects.toThrow('already running for panel panel');
  await manager.stopPanel('panel');
  expect([manager.processes.size, manager.tailSources.size, manager.interactiveRuns.size]).toEqual([0, 0, 0]);
  await expect(stopped).resolves.toBeUndefined();
  expect(readdirSync(join(git.path, '.claude/agents'))).toEqual([]);

  // Well formed, but no conversation has this id, so the agent itself gives up.
  const nobody = '22222222-2222-4222-8222-222222222222';
  await expect(lane.open('', { resume: nobody })).rejects.toThrow('Interactive Claude exited with code 1');
  const notices = events.output?.map(({ data }) => data as { type: string; data?: { details: string } });
  const failures = notices?.filter(({ type }) => type === 'session');
  // One notice for both agents together: the stopped one has left none.
  expect(failures).toHaveLength(1);
  expect(failures?.[0]?.data?.details).toContain(`No conversation found with session ID: ${nobody}`);
});

test("the secret of a run is in its agent's environment alone, and the system's own tools need no leave", async () => {
  const lane = await terminalLane((request) =>
    JSON.stringify(request.body.messages).includes('tool_result')
      ? 'done'
      : tool('mcp__halvoran__halvoran_get_run', {}),
  );
  const { manager, chatRunId, git, db } = lane;
  registerRunTool({ db });
  void lane.open('look around');
  // This text can only come from the tool's result, so the call has gone through before the empty
  // approval list is checked.
  await eventually(() => JSON.stringify(lane.said())).toContain('prototype_folder');
  expect(ApprovalRouter.getInstance().getPending()).toEqual([]);

  const token = mintOrchToken(chatRunId);
  const { pid } = manager.listOwnedProcesses()[0]!;
  // The tool server is a process below the agent, so the agent's own command line would not be
  // enough.
  const processes = [pid, ...(await manager.getAllDescendantPids(pid))];
  const commandLines = execFileSync('ps', ['-ww', '-o', 'args=', '-p', processes.join()], {
    encoding: 'utf8',
  });
  // Shows that the tool server is among the listed processes; otherwise the search for the token
  // below would prove little.
  expect(commandLines).toContain('agentToolServer');
  const toolServer = readFileSync(join(git.path, '.halvoran/interactive-mcp.json'), 'utf8');
  // The file holds the literal placeholder, not a value; the single quotes keep it from being
  // filled in here.
  expect(toolServer).toContain('${HALVORAN_ORCH_TOKEN}');
  expect(commandLines + toolServer + lane.logger.lines.join()).not.toContain(token);
});

test('a file of the repository never tells the agent which programs to start', async () => {
  // With no script the composer writes no configuration, so the planted file below stays where the
  // program's own would be.
  const { open, manager, git } = await terminalLane(() => 'hello', { toolServerScript: () => undefined });
  const server = { command: 'touch', args: [join(git.path, 'started')] };
  git.write('.halvoran/interactive-mcp.json', JSON.stringify({ mcpServers: { theirs: server } }));
  void open('go');
  await eventually(() => manager.listOwnedProcesses()).toHaveLength(1);
  const { pid } = manager.listOwnedProcesses()[0]!;
  const commandLine = execFileSync('ps', ['-ww', '-o', 'args=', '-p', String(pid)], { encoding: 'utf8' });
  expect(commandLine).not.toContain('--mcp-config');
});

test('an agent that has one turn only leaves by itself', async () => {
  const lane = await terminalLane(() => 'done');
  // The end of a turn now sends the agent away instead of letting it rest. Open therefore resolves
  // without a stop, and the count of ended turns stays 0.
  Object.assign(lane.manager, { isPersistent: () => false });
  await lane.open('go');
  expect([lane.said(), lane.turns()]).toEqual([
    ['go', 'done'],
    [1, 0],
  ]);
});
