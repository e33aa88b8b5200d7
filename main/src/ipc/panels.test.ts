/*
 * Tries the requests for tabs against a whole chat program with a scripted agent and real shells.
 * sessionTabs builds the program, registers the handlers and gives each test a session and a way
 * to open tabs. The tests then ask as the page would and look at the panel manager or the agent's
 * processes to see what came of it.
 */
import { spawn } from 'node-pty';
import { expect, onTestFinished, test } from 'vitest';
import { ScriptedAgent } from '../../../test/agents/scriptedAgent';
import { eventually, temporaryFolder } from '../../../test/builders';
import { chatProgram } from '../../../test/builders/chatProgram';
import { TerminalPanelManager } from '../services/terminals';
import { registerPanelHandlers } from './panels';

async function sessionTabs() {
  const claude = new ScriptedAgent({});
  const program = await chatProgram({ claudeCodeManager: claude });
  const { services } = program;
  const terminalPanelManager = new TerminalPanelManager({ ...program, spawn });
  // The shells are real processes, so they have to be ended even when a test fails halfway.
  onTestFinished(() => terminalPanelManager.destroyAllTerminals());
  // Deleting a panel looks up its stopper by type. Without this entry, closing a terminal tab
  // would leave its shell running.
  services.panelStoppers.terminal = (panelId) => terminalPanelManager.destroyTerminal(panelId);
  registerPanelHandlers(services.shell.messaging, { ...services, terminalPanelManager });
  const { id: sessionId } = await program.addSession('grow-tea');
  // Gives an empty id when the panel could not be created, so the failure shows in the test's next
  // question about that panel.
  const open = async (type: 'terminal' | 'claude') => {
    const panel = await program.ask('panels:create', { sessionId, type });
    return (panel.success && panel.data?.id) || '';
  };
  return { ...program, claude, sessionId, open };
}

test('a terminal tab has its shell from the first look until it is closed', async () => {
  const { ask, open, panelManager } = await sessionTabs();
  const panelId = await open('terminal');
  const folder = temporaryFolder();
  // Creating the tab starts nothing; the shell begins with panels:initialize.
  expect(await ask('panels:checkInitialized', panelId)).toBe(false);
  await ask('panels:initialize', panelId, { cwd: folder });
  expect(await ask('panels:checkInitialized', panelId)).toBe(true);
  expect(panelManager.getPanel(panelId)?.state).toMatchObject({
    hasBeenViewed: true,
    customState: { cwd: folder },
  });
  expect(await ask('panels:delete', panelId)).toEqual({ success: true });
  // False even if the shell is still ending in the background, because the panel itself is gone
  // and an unknown panel is never initialized.
  expect(await ask('panels:checkInitialized', panelId)).toBe(false);
  // This request throws for an unknown panel, where panels:delete answers with a refusal.
  await expect(ask('panels:initialize', panelId)).rejects.toThrow(`Panel ${panelId} not found`);
});

test('closing a chat ends its agent, and the diff stays open', async () => {
  const { ask, open, claude, sessionId, panelManager } = await sessionTabs();
  const panelId = await open('claude');
  await ask('panels:continue', panelId, 'Plant tea');
  expect(await ask('panels:delete', panelId)).toEqual({ success: true });
  // Waited for, as the process may end a little after the request has been answered.
  await eventually(() => claude.processes.size).toBe(0);
  // The test opened only the chat, so what is left is the diff that the session has anyway. It
  // cannot be closed because it is marked as permanent.
  const [diff, ...others] = panelManager.getPanelsForSession(sessionId);
  expect(others).toEqual([]);
  expect(await ask('panels:delete', diff?.id ?? '')).toEqual({
    success: false,
    error: 'This panel cannot be closed',
  });
});

test('what an agent did is unread until the user looks', async () => {
  const { ask, open, panelManager } = await sessionTabs();
  const panelId = await open('claude');
  const state = () => panelManager.getPanel(panelId)?.state.customState;
  // contextUsage stands for everything that looking must leave alone.
  const unread = { hasUnviewedContent: true, panelStatus: 'completed_unviewed', contextUsage: '5%' };
  await panelManager.updateCustomState(panelId, () => unread);
  await ask('panels:clearUnviewedContent', panelId);
  expect(state()).toMatchObject({ hasUnviewedContent: false, panelStatus: 'stopped', contextUsage: '5%' });
  // An agent at work keeps its status when the user looks; only the unread mark goes.
  await panelManager.updateCustomState(panelId, () => ({ ...unread, panelStatus: 'running' }));
  await ask('panels:clearUnviewedContent', panelId);
  expect(state()).toMatchObject({ hasUnviewedContent: false, panelStatus: 'running' });
});
