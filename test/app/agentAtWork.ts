import { writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { agentEnvironment, claudeExecutable, settleClaudeHome } from '../agents';
import { gitProject, migratedDatabaseService } from '../builders';
import { type Scenario, scriptedModel } from '../model/scriptedModel';
import { startApp } from './lifetimes';

/** The program with a project, and in it a session with the real agent, whose model answers as scripted. */
export async function agentAtWork(scenario: Scenario) {
  const { path, git } = await gitProject();
  const model = await scriptedModel(scenario);
  const records = migratedDatabaseService();
  const dataDirectory = dirname(records.getDb().name);
  const { id: projectId } = records.createProject('Garden', path);
  records.close();
  const settings = { claudeExecutablePath: claudeExecutable() };
  writeFileSync(join(dataDirectory, 'config.json'), JSON.stringify(settings));

  settleClaudeHome(homedir(), [path]); // before the program asks the agent anything, and the agent writes there
  const start = () => startApp({ dataDirectory, env: agentEnvironment(model.url, homedir()) });
  const app = await start();
  const { page, rpc } = app;
  const panelId = await page.evaluate(async (project) => {
    const { sessions, panels } = window.desktopApi;
    const session = await sessions.createQuick({
      projectId: project,
      branchName: 'grow-tea',
      substrate: 'sdk',
    });
    const sessionId = (session.success && session.data?.sessionId) || '';
    const panel = await panels.create({ sessionId, type: 'claude' });
    return (panel.success && panel.data?.id) || '';
  }, projectId);
  const say = (text: string) =>
    page.evaluate(([id, words]) => window.desktopApi.panels.continue(id, words), [panelId, text] as const);
  /** Quits the program in the middle of its work and starts it again. */
  const restart = async () => {
    await app.quit();
    return (await start()).rpc.halvoran;
  };
  /** Ends it as a crash would, and answers the next one. */
  const crash = async () => {
    await app.kill();
    return start();
  };
  return { dataDirectory, restart, crash, page, rpc: rpc.halvoran, projectId, projectPath: path, git, say };
}
