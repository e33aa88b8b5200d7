import WebSocket from 'ws';

/** How long the other side may take to agree to the end. */
const CLOSE_PATIENCE_MS = 1_000;
/** A ring is a short line. */
const MAX_FRAME_BYTES = 64 * 1024;

/** As browsers know it, with headers in the request that opens it. */
export interface DoorbellSocket {
  readonly readyState: number;
  onopen: (() => void) | null;
  onmessage: ((event: { data: unknown }) => void) | null;
  onerror: (() => void) | null;
  onclose: ((event: { code: number }) => void) | null;
  send(text: string): void;
  close(code: number, reason: string): void;
}

export type CreateDoorbellSocket = (url: string, headers: Record<string, string>) => DoorbellSocket;

export const createDoorbellSocket: CreateDoorbellSocket = (url, headers) => {
  const socket = new WebSocket(url, { headers, maxPayload: MAX_FRAME_BYTES });
  const doorbell: DoorbellSocket = {
    get readyState() {
      return socket.readyState;
    },
    ...{ onopen: null, onmessage: null, onerror: null, onclose: null },
    send: (text) => socket.send(text),
    close(code, reason) {
      socket.close(code, reason);
      // Against a peer that is gone, closing would keep the connection for half a minute.
      setTimeout(() => socket.terminate(), CLOSE_PATIENCE_MS).unref();
    },
  };
  socket.on('open', () => doorbell.onopen?.());
  socket.on('message', (data, isBinary) => doorbell.onmessage?.({ data: isBinary ? data : String(data) }));
  socket.on('error', () => doorbell.onerror?.()); // unheard, it would end the program
  socket.on('close', (code) => doorbell.onclose?.({ code }));
  return doorbell;
};
