/*
 * Builds managers from one factory, first as a demonstration and then as the real program, and
 * checks each kind by its class or by the guards that tell the lanes apart. The order of the calls
 * matters: the first build supplies the database that the later demo builds rely on.
 */
import { expect, test } from 'vitest';
import { migratedDatabase, recordingLogger } from '../../../test/builders';
import { CliManagerFactory } from './cliManagerFactory';
import type { RuntimeToolId } from './cliToolRegistry';
import { ConfigManager } from './configManager';
import { DemoCliManager } from './demo/demoCliManager';
import { ClaudeCodeManager } from './panels/claude/claudeCodeManager';
import {
  isCodexPtyManagerLike,
  isCodexSdkManagerLike,
  isOmpPtyManagerLike,
  isOmpSdkManagerLike,
} from './panels/laneSeams';

function factory(demo: { isOn: boolean }) {
  const logger = recordingLogger();
  const built = new CliManagerFactory({
    logger,
    configManager: new ConfigManager(logger),
    // Read through the object at each call, so that a test can switch the mode of a factory that
    // is already built.
    isDemo: () => demo.isOn,
  });
  built.registerBuiltInTools();
  // Building a manager must work while no session, panel or project is known.
  const sessionManager = {
    getDbSession: () => undefined,
    getPanelClaudeSessionId: () => undefined,
    getProjectById: () => undefined,
  };
  const create = (toolId: RuntimeToolId, db?: unknown) =>
    built.createManager(toolId, { sessionManager, additionalOptions: { db } });
  return { create, listToolIds: () => built.listToolIds() };
}

test('in a demonstration every lane plays scripts and takes what the start gives it', async () => {
  const demo = { isOn: true };
  const { create, listToolIds } = factory(demo);
  const codex = await create('codex-sdk', migratedDatabase());
  expect(codex).toBeInstanceOf(DemoCliManager);
  if (!isCodexSdkManagerLike(codex)) throw new Error('The start would not know it.');
  codex.setHalvoranMcpRuntimeConfig({ orchSocketPath: '', bridgeScriptPath: '', nodeExecutablePath: '' });
  await expect(codex.getCodexModelCatalog()).rejects.toThrow('unavailable in demo mode');

  // Terminals are asked for without a database.
  expect(isCodexPtyManagerLike(await create('codex-pty'))).toBe(true);
  // No database is given here either; the one from the codex-sdk build still serves.
  expect(isOmpSdkManagerLike(await create('omp-sdk'))).toBe(true);
  expect(isOmpPtyManagerLike(await create('omp-pty'))).toBe(true);
  expect(listToolIds()).toHaveLength(8);

  // From here the remembered database no longer helps: a real build checks just the options of its
  // own call, so the one without a database is refused.
  demo.isOn = false;
  expect(await create('claude', migratedDatabase())).toBeInstanceOf(ClaudeCodeManager);
  await expect(create('claude')).rejects.toThrow(
    new TypeError('[CliManagerFactory] claude tool requires `db` in additionalOptions'),
  );
  // An empty object counts as given, so it passes the first check and fails the second, for want
  // of a prepare method.
  await expect(create('claude', {})).rejects.toThrow(/must be a better-sqlite3 Database instance/);
});
