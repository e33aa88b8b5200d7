/** Where the transcript of a verification request lies in its run's artifacts folder. */
export function verifyTranscriptFileName(requestId: string): string {
  return `transcript-${requestId}.md`;
}

/** What kind of surface a run's result is judged on. */
export const VERIFICATION_TYPES = [
  'static-render-snapshot',
  'interactive-web-behavior',
  'responsive-multi-viewport',
  'native-desktop',
  'mobile-flow',
] as const;
export type VerificationType = (typeof VERIFICATION_TYPES)[number];

export const DEFAULT_VERIFICATION_TYPE: VerificationType = 'static-render-snapshot';

export function isVerificationType(value: unknown): value is VerificationType {
  return VERIFICATION_TYPES.some((type) => type === value);
}

/** What an agent is asked to look at. Whoever hands it on needs no more of it than this. */
export interface VerificationTaskV1 {
  version: 1;
  summary: string;
  behaviors: VerificationBehavior[];
}

export interface VerificationBehavior {
  id: string;
  description: string;
  expected: string;
}
