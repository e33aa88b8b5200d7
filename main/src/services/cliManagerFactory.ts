/*
 * Turns a tool id into a new runtime manager. Outside a demonstration the id is looked up in a
 * registry of build functions, which must have been filled before. In a demonstration the registry
 * is passed over, and one demo class, fitted with the methods of the wanted lane, serves every id.
 * The mode is asked for at each call, so a switch affects the next manager and not those already
 * built. Both paths check the database before they construct a manager that needs it.
 */
import type { DatabaseLike, LoggerLike } from '../../../shared/types/seams';
import { isRecord } from '../../../shared/utils/isRecord';
import { type AdditionalOptions, CliToolRegistry, LANE_OF_TOOL, type RuntimeToolId } from './cliToolRegistry';
import type { ConfigManager } from './configManager';
import { DemoCliManager } from './demo/demoCliManager';
import { DEMO_SEAMS } from './demo/demoSeams';
import type { AskPerson } from './demo/scriptContext';
import type { ClaudeSessionRegistry } from './panels/claude/agentSettings';
import { ClaudeCodeManager } from './panels/claude/claudeCodeManager';
import { InteractiveClaudeManager } from './panels/claude/interactiveClaudeManager';
import type { AbstractCliManager } from './panels/cli/AbstractCliManager';
import { CodexPtyManager, CodexSdkManager } from './panels/codex';
import { OmpPtyManager, OmpSdkManager } from './panels/omp';
import { PiPtyManager, PiSdkManager } from './panels/pi';

export interface CliManagerFactoryDeps {
  logger: LoggerLike;
  configManager: ConfigManager;
  /** Whether the process is a demonstration; the setting alone does not make it one. */
  isDemo: () => boolean;
  askPerson?: AskPerson;
}

/** Builds the runtime manager of every agent tool. In a demonstration all of them play scripts. */
export class CliManagerFactory {
  /**
   * Belongs to this factory alone, so two factories do not see each other's registrations.
   */
  private readonly registry = new CliToolRegistry();
  /** For the demo agents of tools that need no database of their own. */
  private knownDatabase: unknown;

  constructor(private readonly deps: CliManagerFactoryDeps) {}

  /**
   * Must run before real managers are listed or built. Nothing is constructed here: each
   * registration stores a function, and a missing database shows itself when that function is
   * called.
   */
  registerBuiltInTools(): void {
    this.registerClaudeTool();
    this.registerInteractiveClaudeTool();
    this.registerCodexSdkTool();
    this.registerCodexPtyTool();
    this.registerOmpSdkTool();
    this.registerOmpPtyTool();
    this.registerPiSdkTool();
    this.registerPiPtyTool();
    this.deps.logger.info('[CliManagerFactory] Registered built-in CLI tools');
  }

  registerClaudeTool(): void {
    this.registry.registerTool({
      id: 'claude',
      name: 'Claude Code',
      // The database check is an argument of the constructor call and so runs first. If it throws,
      // the constructor is never entered.
      managerFactory: (sessionManager, logger, configManager, options) =>
        new ClaudeCodeManager(
          sessionManager,
          logger,
          configManager,
          requireDatabase('claude', options),
          options?.claude,
        ),
    });
  }

  /**
   * Takes the same options as the structured Claude tool, the claude settings included; the id
   * decides which of the two classes is built.
   */
  registerInteractiveClaudeTool(): void {
    this.registry.registerTool({
      id: 'claude-interactive',
      name: 'Claude Code (Interactive)',
      managerFactory: (sessionManager, logger, configManager, options) =>
        new InteractiveClaudeManager(
          sessionManager,
          logger,
          configManager,
          requireDatabase('claude-interactive', options),
          options?.claude,
        ),
    });
  }

  registerCodexSdkTool(): void {
    this.registry.registerTool({
      id: 'codex-sdk',
      name: 'Codex SDK',
      // Without options the version is passed on as undefined, but the database is still required.
      managerFactory: (sessionManager, logger, configManager, options) =>
        new CodexSdkManager(sessionManager, logger, configManager, requireDatabase('codex-sdk', options), {
          appVersion: options?.appVersion,
        }),
    });
  }

  registerCodexPtyTool(): void {
    this.registry.registerTool({
      id: 'codex-pty',
      name: 'Codex (PTY)',
      // Leaves out the fourth parameter: this manager needs no database, and a call without
      // additionalOptions is valid. In a demonstration the same id does need one, given now or
      // earlier.
      managerFactory: (sessionManager, logger, configManager) =>
        new CodexPtyManager(sessionManager, logger, configManager),
    });
  }

  registerOmpSdkTool(): void {
    this.registry.registerTool({
      id: 'omp-sdk',
      name: 'OMP',
      managerFactory: (sessionManager, logger, configManager, options) =>
        new OmpSdkManager(sessionManager, logger, configManager, requireDatabase('omp-sdk', options)),
    });
  }

  registerOmpPtyTool(): void {
    this.registry.registerTool({
      id: 'omp-pty',
      name: 'OMP (PTY)',
      // As with the Codex terminal, whatever stands in the options is ignored here.
      managerFactory: (sessionManager, logger, configManager) =>
        new OmpPtyManager(sessionManager, logger, configManager),
    });
  }

  registerPiSdkTool(): void {
    this.registry.registerTool({
      id: 'pi-sdk',
      name: 'Pi',
      managerFactory: (sessionManager, logger, configManager, options) =>
        new PiSdkManager(sessionManager, logger, configManager, requireDatabase('pi-sdk', options)),
    });
  }

  registerPiPtyTool(): void {
    this.registry.registerTool({
      id: 'pi-pty',
      name: 'Pi (PTY)',
      managerFactory: (sessionManager, logger, configManager) =>
        new PiPtyManager(sessionManager, logger, configManager),
    });
  }

  /** The tools that can be built now. */
  listToolIds(): RuntimeToolId[] {
    // A demonstration offers every key of the lane table, registered or not, since it builds
    // without the registry. Object.keys gives plain strings, hence the cast.
    return this.deps.isDemo() ? (Object.keys(LANE_OF_TOOL) as RuntimeToolId[]) : this.registry.listToolIds();
  }

  /** Each call builds a manager of its own. */
  async createManager(
    toolId: RuntimeToolId,
    given: { sessionManager: ClaudeSessionRegistry; additionalOptions?: AdditionalOptions },
  ): Promise<AbstractCliManager> {
    const { logger, configManager, isDemo } = this.deps;
    const { sessionManager, additionalOptions } = given;
    // Has to come before the lookup, as demo builds must work for ids that were never registered.
    // Because the method is async, an error thrown in here reaches the caller as a rejected
    // promise.
    if (isDemo()) return this.createDemoManager(toolId, sessionManager, additionalOptions);
    const tool = this.registry.getTool(toolId);
    // Reached when an id is asked for before its registration has run.
    if (!tool) throw new Error(`[CliManagerFactory] no tool is registered as ${toolId}`);
    return tool.managerFactory(sessionManager, logger, configManager, additionalOptions);
  }

  private createDemoManager(
    toolId: RuntimeToolId,
    sessionManager: ClaudeSessionRegistry,
    options: AdditionalOptions = {},
  ): AbstractCliManager {
    const { logger, configManager, askPerson } = this.deps;
    // A build that brings a database replaces the remembered one, and a build without falls back
    // on it. After codex-sdk with a database, codex-pty without one gets the same. If no build has
    // brought one yet, the check below throws, even for a terminal tool.
    this.knownDatabase = options.db ?? this.knownDatabase;
    const db = requireDatabase(toolId, { db: this.knownDatabase });
    const manager = new DemoCliManager(sessionManager, logger, configManager, db, askPerson);
    // Copies the lane's members onto this very object and returns it. It therefore remains a
    // DemoCliManager and also passes the guards by which callers recognise a lane.
    return Object.assign(manager, DEMO_SEAMS[toolId]);
  }
}

/** Comes before any manager is built, so that none is left half-built. */
function requireDatabase(toolId: RuntimeToolId, options?: AdditionalOptions): DatabaseLike {
  // Missing options and options without a database end in the same error, which names the tool so
  // that the faulty call can be found.
  const db = options?.db;
  if (!db) throw new TypeError(`[CliManagerFactory] ${toolId} tool requires \`db\` in additionalOptions`);
  if (isDatabase(db)) return db;
  throw new TypeError(
    `[CliManagerFactory] ${toolId} tool: additionalOptions.db must be a better-sqlite3 Database instance (received a value lacking a .prepare() method)`,
  );
}

/**
 * Goes by the one method and not by the class, so any object with a prepare function is accepted.
 * An empty object is not, and gets the second message above.
 */
function isDatabase(value: unknown): value is DatabaseLike {
  return isRecord(value) && typeof value['prepare'] === 'function';
}
