/**
 * The words in which every part of the system speaks about agent work. Both the main process and the page
 * use them; nothing here touches a file, a process or the database.
 *
 * Start with providers.ts (which tool does the work) and runtimes.ts (how we drive it).
 *   providerGuard.ts        refuses work for a tool that the user has switched off
 *   models.ts               model names, their snapshots and fallbacks
 *   effort.ts               how hard an agent thinks
 *   agentKeys.ts            the built-in agents
 *   cliTools.ts             the tools that an agent may use
 *   agentToolNames.ts       the tools by which agents call back
 *   toolVersions.ts         the versions that a tool must have
 *   thoroughnessBudgets.ts  what agents leave out of a prototype and add for production
 */
export * from './agentKeys';
export * from './agentToolNames';
export * from './cliTools';
export * from './effort';
export * from './models';
export * from './providerGuard';
export * from './providers';
export * from './runtimes';
export * from './thoroughnessBudgets';
export * from './toolVersions';
