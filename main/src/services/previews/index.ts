/**
 * Pages with scripts that agents have written, shown in frames of the window but kept apart from it: each has an
 * address of its own on this computer, and a frame that runs away is ended alone.
 *
 * Start with designPrototypeServer.ts, one server per prototype.
 *   loopbackServer.ts         the web server below it
 *   designCaptureScript.ts    lets a running prototype be frozen for comments
 *   designInspectorScript.ts  tells which element of the frozen one a person points at
 *   designFrameWatchdog.ts    ends the process of a frame that hogs the machine
 *   frameProcesses.ts         which process that is
 *
 * Imported by the composition. Imports neither the database nor the shell, but for types.
 */
export { DesignFrameWatchdog, type PreviewTarget } from './designFrameWatchdog';
export { DesignPrototypeServerManager } from './designPrototypeServer';
export { FrameProcesses } from './frameProcesses';
