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

/** Through what a result is looked at. */
export const VERIFICATION_MODALITIES = ['web', 'cdp-app', 'native-screen', 'mobile'] as const;
export type VerificationModality = (typeof VERIFICATION_MODALITIES)[number];

export function isVerificationModality(value: unknown): value is VerificationModality {
  return VERIFICATION_MODALITIES.some((modality) => modality === value);
}
