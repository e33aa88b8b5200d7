import { randomBytes } from 'node:crypto';
import { renameSync, statSync, unlinkSync } from 'node:fs';
import { createServer, type Server } from 'node:net';
import { dirname, join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { WorkSlices } from '../../utils/workSlices';
import { AgentConnection, type AgentConnectionDeps } from './agentConnection';

const LAST_CALLS_MS = 3_000;
const LAST_CALLS_POLL_MS = 50;

export interface OrchSocketServerDeps extends Omit<AgentConnectionDeps, 'slices'> {
  /** The path of the socket, in a private folder, or a named pipe. */
  endpoint: string;
}

/** The socket on which every process that works for a run calls back: tool servers, and the gates of terminals. */
export class OrchSocketServer {
  private readonly connections = new Set<AgentConnection>();
  private server: Server | undefined;
  /** Tells the socket that we bound from one that somebody else put in its place. */
  private boundFile: string | undefined;

  constructor(private readonly deps: OrchSocketServerDeps) {}

  get endpoint(): string {
    return this.deps.endpoint;
  }

  async start(): Promise<void> {
    const connectionDeps = { ...this.deps, slices: new WorkSlices() };
    const server = createServer((socket) => {
      const connection = new AgentConnection(socket, connectionDeps);
      this.connections.add(connection);
      socket.on('close', () => this.connections.delete(connection));
    });
    const { endpoint, logger } = this.deps;
    if (isNamedPipe(endpoint)) {
      await listen(server, endpoint);
    } else {
      // The server removes whatever stands at the path it was given when it closes, be it a newer server's socket.
      const ownPath = join(dirname(endpoint), `.${randomBytes(4).toString('hex')}`);
      await listen(server, ownPath);
      renameSync(ownPath, endpoint);
      this.boundFile = fileIdentity(endpoint);
    }
    // A connection that cannot be taken, for want of file handles, must not end the program.
    server.on('error', (error) => logger.error('[OrchSocketServer] failed', { error: String(error) }));
    this.server = server;
  }

  /** Gives agents that are ending at this moment the time for their last calls. */
  async stop(lastCallsMs = LAST_CALLS_MS): Promise<void> {
    const { server } = this;
    if (!server) return;
    this.server = undefined;
    const latestEnd = Date.now() + lastCallsMs;
    while (this.connections.size > 0 && Date.now() < latestEnd) await wait(LAST_CALLS_POLL_MS);
    if (!isNamedPipe(this.endpoint) && !this.isEndpointLost()) unlinkSync(this.endpoint);
    const closed = new Promise((resolve) => server.close(resolve));
    for (const connection of this.connections) connection.close();
    await closed;
  }

  /** Whether new processes can no longer reach this server. Open connections go on. */
  isEndpointLost(): boolean {
    return !isNamedPipe(this.endpoint) && fileIdentity(this.endpoint) !== this.boundFile;
  }

  getConnectionCount(): number {
    return this.connections.size;
  }

  /** By run, how many open connections speak for it. */
  getRunBindingCounts(): Record<string, number> {
    const counts: Record<string, number> = {};
    for (const { runId } of this.connections) {
      if (runId !== undefined) counts[runId] = (counts[runId] ?? 0) + 1;
    }
    return counts;
  }
}

function listen(server: Server, endpoint: string): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(endpoint, () => {
      server.off('error', reject);
      resolve();
    });
  });
}

function isNamedPipe(endpoint: string): boolean {
  return endpoint.startsWith('\\\\');
}

function fileIdentity(path: string): string | undefined {
  // The number alone is soon given to the next file.
  const found = statSync(path, { bigint: true, throwIfNoEntry: false });
  return found && `${found.ino} ${found.birthtimeNs}`;
}
