/** Where the transcript of a verification request lies in its run's artifacts folder. */
export function verifyTranscriptFileName(requestId: string): string {
  return `transcript-${requestId}.md`;
}
