/*
 * Tries a TCP connection to a local port and reports the outcome as a plain entry.
 */
import { connect } from 'node:net';
import type { TcpPortEntry } from '../../../../shared/types/systemSnapshot';

const PATIENCE_MS = 1000;

/** Whether something on this machine answers at the port. Never rejects. */
export function probePort(port: number, label: string): Promise<TcpPortEntry> {
  return new Promise((resolve) => {
    const socket = connect({ port, host: 'localhost', timeout: PATIENCE_MS });
    // The timeout event does not close a socket by itself, so every outcome destroys it here. Once
    // resolved, further calls change nothing.
    const settle = (isOpen: boolean) => {
      socket.destroy();
      resolve({ port, label, isOpen });
    };
    socket.once('connect', () => settle(true));
    socket.once('error', () => settle(false));
    socket.once('timeout', () => settle(false));
  });
}
