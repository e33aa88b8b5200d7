/** The channels of the loopback servers that show design prototypes. */
export const DESIGN_PROTO_SERVER_ENSURE_CHANNEL = 'design:proto-server:ensure';
export const DESIGN_PROTO_SERVER_STOP_CHANNEL = 'design:proto-server:stop';
export const DESIGN_PROTO_SERVER_HOST_COMMENT_CHANNEL = 'design:proto-server:host-comment';
/** Pushed to the page. */
export const DESIGN_PROTO_SERVER_EVENT_CHANNEL = 'design:proto-server:event';

/** How large a document with comments may be, in bytes. */
export const MAX_COMMENT_DOCUMENT_BYTES = 2 * 1024 * 1024;

/** What ended a frame that ran away: it kept a processor busy, or took too much memory. */
export type FrameEndReason = 'cpu' | 'memory';

export type DesignProtoServerEvent =
  | { runId: string; kind: 'frame-terminated'; reason: FrameEndReason }
  /** By itself, as the window closes. Nobody is told of a server that the page has stopped. */
  | { runId: string; kind: 'server-stopped' };
