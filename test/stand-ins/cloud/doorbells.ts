import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import type { Accounts, CloudDeviceEntry } from './accounts';
import type { RelayConnection } from './relayRules';

const DEVICE_REVOKED = 4401;

/** Tells computers that something waits for them. */
export class Doorbells {
  /** As behind a proxy that lets no such connection through. */
  isRefused = false;
  /** As after a network change, when the other end is gone and nobody has said so. */
  isSilent = false;
  /** How often a computer has come to the door. */
  asked = 0;
  private readonly sockets = new Map<WebSocket, CloudDeviceEntry>();
  private readonly server = new WebSocketServer({ noServer: true });

  constructor(private readonly accounts: Accounts) {}

  get size(): number {
    return this.sockets.size;
  }

  listen(server: Server): void {
    server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
      this.asked += 1;
      if (this.isSilent) return;
      const device = this.deviceOf(request);
      if (!device) return void socket.end('HTTP/1.1 401 Unauthorized\r\nConnection: close\r\n\r\n');
      this.server.handleUpgrade(request, socket, head, (bell) => {
        this.sockets.set(bell, device);
        bell.on('close', () => this.sockets.delete(bell));
        bell.on('message', (data) => {
          if (String(data) === 'ping' && !this.isSilent) bell.send('pong');
        });
      });
    });
  }

  private deviceOf({ url, headers }: IncomingMessage): CloudDeviceEntry | null {
    if (this.isRefused || url !== '/bridge/v1/doorbell') return null;
    try {
      return this.accounts.byToken(headers.authorization);
    } catch {
      return null;
    }
  }

  ring({ accountId, id: connectionId, head }: RelayConnection): void {
    for (const [bell, device] of this.sockets) {
      if (device.accountId === accountId) bell.send(JSON.stringify({ connectionId, head }));
    }
  }

  end(revoked: CloudDeviceEntry): void {
    for (const [bell, device] of this.sockets) if (device === revoked) bell.close(DEVICE_REVOKED);
  }

  close(): void {
    for (const bell of this.sockets.keys()) bell.terminate();
  }
}
