/**
 * What the page and the main process say to each other. Every message is one JSON text.
 *
 * Loaded on both sides, so it imports nothing.
 */

/** The function by which the bridge script reaches the browser. No other script of the page ever sees it. */
export const POST_FUNCTION = '__halvoranPost';
/** The function that the browser calls in the page, with a list of messages. */
export const DELIVER_FUNCTION = '__halvoranDeliver';

/** The function that gives the browser a file of the page, to look up where it lies on the disk. */
export const FILE_FUNCTION = '__halvoranFile';

export type FromPage =
  /** The bridge script runs and listens. */
  | { kind: 'hello' }
  | { kind: 'request'; id: number; channel: string; args: PackedList }
  | { kind: 'message'; channel: string; args: PackedList }
  /** The first listener of a channel has come, or the last one has gone. Nothing is pushed that nobody hears. */
  | { kind: 'listen'; channel: string; isHeard: boolean }
  /** Asks for the path of the file that `FILE_FUNCTION` answers for this id. */
  | { kind: 'filePath'; id: number };

export type ToPage =
  | { kind: 'message'; channel: string; args: PackedList }
  | { kind: 'answer'; id: number; value?: unknown }
  | { kind: 'refusal'; id: number; name: string; message: string };

/** A list of arguments. Unlike a JSON list it keeps those that are undefined. */
export type PackedList = { length: number; [position: number]: unknown };

export function packList(args: unknown[]): PackedList {
  return Object.assign({ length: args.length }, args);
}

export function unpackList(packed: PackedList): unknown[] {
  return Array.from(packed);
}
