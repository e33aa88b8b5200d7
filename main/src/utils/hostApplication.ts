/** What the utilities ask of the program they run in. */
export interface HostApplication {
  isPackaged: boolean;
  /** The folder that holds the packaged program; absent when it is not known. */
  resourcesPath?: string;
  /** The variables that make the program's own executable run a script; none while that is plain Node. */
  runAsScriptEnv?: Readonly<Record<string, string>>;
}

let application: HostApplication | undefined;

/** Told once, first thing at start-up; undefined makes this process one without a desktop again. */
export function setHostApplication(facts: HostApplication | undefined): void {
  application = facts;
}

/** Undefined in a process that has no desktop around it. */
export function hostApplication(): HostApplication | undefined {
  return application;
}
