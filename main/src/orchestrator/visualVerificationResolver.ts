/** Whether the result of a run is looked at, and as what. Settled once, when the run is created. */
import {
  DEFAULT_VERIFICATION_TYPE,
  isVerificationType,
  type VerificationType,
} from '../../../shared/types/visualVerification';

export interface VisualVerificationChoice extends VerificationTypeChoice {
  /** The first of these three that is set decides; a "no" on top outranks every "yes" below. */
  requestedEnabled?: boolean | null;
  projectConfigEnabled?: boolean | null;
  globalDefaultEnabled?: boolean | null;
}

/** Everything but `deliverable` may be any stored text. */
export interface VerificationTypeChoice {
  requestedType?: unknown;
  projectConfigDefaultType?: unknown;
  deliverable?: DeliverableShape;
  globalDefaultType?: unknown;
}

export interface DeliverableShape {
  url?: string;
  htmlPath?: string;
  viewports?: readonly unknown[];
}

export type VisualVerification =
  { enabled: false; type: null; chain: [] } | { enabled: true; type: VerificationType; chain: ['agent'] };

export function resolveVisualVerification(choice: VisualVerificationChoice): VisualVerification {
  const enabled = choice.requestedEnabled ?? choice.projectConfigEnabled ?? choice.globalDefaultEnabled;
  return enabled
    ? { enabled, type: resolveType(choice), chain: ['agent'] }
    : { enabled: false, type: null, chain: [] };
}

export function resolveType(choice: VerificationTypeChoice): VerificationType {
  const ladder = [
    choice.requestedType,
    choice.projectConfigDefaultType,
    choice.deliverable && typeOfShape(choice.deliverable),
    choice.globalDefaultType,
  ];
  return ladder.find(isVerificationType) ?? DEFAULT_VERIFICATION_TYPE;
}

function typeOfShape({ url, htmlPath, viewports = [] }: DeliverableShape): VerificationType | undefined {
  if (viewports.length > 1) return 'responsive-multi-viewport';
  if (url) return 'interactive-web-behavior';
  return htmlPath ? 'static-render-snapshot' : undefined;
}
