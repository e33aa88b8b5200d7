import { type GateVerdict, parseGateResolution } from '../../../shared/types/reviews';

/**
 * What a person decided at a gate, by the note with which it was resolved. A dismissed gate has no note either
 * and is a rejection; callers that know of the dismissal do not ask here.
 */
export function gateDecisionFromResolution(resolution: string | null | undefined): GateVerdict {
  const decision = parseGateResolution(resolution);
  if (decision) return decision.verdict;
  // Older releases stored free text.
  const text = resolution?.toLowerCase() ?? '';
  if (text.includes('reject')) return 'reject';
  return text.includes('revise') ? 'revise' : 'approve';
}
