/** A list of approvals shows the beginning of each tool's input; the card shows all of it. */
export const PAYLOAD_PREVIEW_MAX_LEN = 512;

export function truncatePayloadPreview(text: string): string {
  return text.slice(0, PAYLOAD_PREVIEW_MAX_LEN);
}
