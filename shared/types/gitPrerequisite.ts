/** Whether git can work for the user: it runs, and knows who commits. */
export interface GitPrerequisite {
  platform: 'darwin' | 'win32' | 'linux';
  binary: {
    found: boolean;
    /** Null also where the system looks git up by its name. */
    path: string | null;
    version: string | null;
  };
  identity: { name: string | null; email: string | null };
  /** "identity" lacks a name or an address. */
  state: 'missing' | 'identity' | 'ready';
}

export interface GitIdentity {
  name: string;
  email: string;
}
