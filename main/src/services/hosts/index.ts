/**
 * The machines that the user reaches over SSH, and this computer as one of them.
 *
 * Start with hostsService.ts, which the page's calls go to. Their records stand in orchestrator/hosts/.
 *   sshPreflight.ts         checks a machine in two round trips
 *   remoteProbe.ts          the script that finds out everything there
 *   preflightChecks.ts      what each fact means
 *   preflightScheduler.ts   checks again once a day
 *   hostTerminalManager.ts  terminals on other machines
 *   hostRegistry.ts         hands out a machine, sshHost.ts or localHost.ts
 *   sshTransport.ts         every command that needs no terminal
 *
 * Imported by the composition alone.
 */
export { HostRegistry } from './hostRegistry';
export { isRemoteHostsKilled } from './hostSwitches';
export { HostsService } from './hostsService';
export { HostTerminalManager } from './hostTerminalManager';
export { LocalHost } from './localHost';
export { PreflightScheduler } from './preflightScheduler';
export { SshTransport } from './sshTransport';
