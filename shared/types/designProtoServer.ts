/** The channels of the loopback servers that show design prototypes. */
export const DESIGN_PROTO_SERVER_ENSURE_CHANNEL = 'design:proto-server:ensure';
export const DESIGN_PROTO_SERVER_STOP_CHANNEL = 'design:proto-server:stop';
export const DESIGN_PROTO_SERVER_HOST_COMMENT_CHANNEL = 'design:proto-server:host-comment';
/** Pushed to the page. */
export const DESIGN_PROTO_SERVER_EVENT_CHANNEL = 'design:proto-server:event';

/** How large a document with comments may be, in bytes. */
export const MAX_COMMENT_DOCUMENT_BYTES = 2 * 1024 * 1024;
