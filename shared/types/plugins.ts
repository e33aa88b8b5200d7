/** An installed plugin of Claude Code; one that is installed for several projects is there several times. */
export interface PluginEntry {
  /** "<name>@<marketplace>" */
  id: string;
  name: string;
  /** Empty when the id names none. */
  marketplace: string;
  scope: string;
  version: string;
  /** What the user has chosen for sessions without a choice of their own. */
  enabled: boolean;
  lastUpdated: string | null;
  projectPath: string | null;
}
