import type { EventSource } from './events';
import type { Rectangle } from './window';

export interface BeforeQuitEvent {
  /** Cancels the quit. Works only while the listener runs. */
  preventDefault(): void;
}

export interface ChildProcessGone {
  type: string;
  serviceName?: string;
  reason: string;
  exitCode: number;
}

/** One process of the program or of its browser. */
export interface ProcessMetric {
  pid: number;
  type: string;
  /** Share of the whole machine since the last reading, 0 to 100. */
  cpuPercent: number;
  workingSetKb: number;
}

export type AppEvents = {
  /** Another start on the same data directory gave way to this process. */
  secondInstance: [];
  beforeQuit: [event: BeforeQuitEvent];
  /** macOS: the user turned to the program, whether or not it has a window. */
  activate: [];
  allWindowsClosed: [];
  childProcessGone: [details: ChildProcessGone];
  /** The machine woke from sleep. */
  resume: [];
};

/** The program as one running application. Facts that need no running shell are in program.ts. */
export interface ShellApp extends EventSource<AppEvents> {
  whenReady(): Promise<void>;
  /** The browser that draws the window. */
  readonly browserPath: string;
  readonly shellVersion: string;
  /** False when another process runs on this data directory; that one then gets "secondInstance". */
  acquireInstanceLock(dataDirectory: string): boolean;
  /** Asks the "beforeQuit" listeners, then ends the process with code 0. */
  quit(): void;
  /** Ends the process without asking anybody. */
  exit(code?: number): void;
  /** Starts the program anew once this process has ended. Cannot be taken back. */
  relaunch(): void;
  getProcessMetrics(): Promise<ProcessMetric[]>;
  /** The first display without its panels and docks. */
  primaryWorkArea(): Promise<Rectangle>;
  /** Shows `text` on the macOS dock icon; does nothing elsewhere. */
  setDockBadge(text: string): void;
}
