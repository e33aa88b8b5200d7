/**
 * Makes usable answers of what stands in the hand-edited settings file. Whatever makes no sense counts as not
 * set; nothing here changes the file.
 */
import {
  IDLE_SESSION_REVIEW_DEFAULTS,
  type IdleSessionReviewConfig,
  MOBILE_DRIVE_ENGINES,
  VISUAL_VERIFY_DEFAULTS,
  type VisualVerifyConfig,
  WEB_VIEWER_DEFAULTS,
  type WebViewerConfig,
} from '../../../../shared/types/config';
import { CLI_SUBSTRATES } from '../../../../shared/types/executionModel';
import { clampSprintMaxTasks, type SprintMaxTasks } from '../../../../shared/types/sprintBatch';
import { VERIFICATION_TYPES } from '../../../../shared/types/visualVerification';
import { isRecord } from '../../../../shared/utils/isRecord';

export function oneOf<Value extends string>(allowed: readonly Value[], stored: unknown, floor: Value): Value {
  return allowed.find((value) => value === stored) ?? floor;
}

/** A text with something in it, trimmed. */
export function filledText(stored: unknown): string | undefined {
  return (typeof stored === 'string' && stored.trim()) || undefined;
}

export function filledTexts(stored: unknown): string[] {
  return Array.isArray(stored) ? stored.map(filledText).filter((text) => text !== undefined) : [];
}

export function isSwitchedOn(block: unknown): boolean {
  return isRecord(block) && block.enabled === true;
}

export function flooredSprintMaxTasks(stored: unknown): SprintMaxTasks {
  const caps: SprintMaxTasks = {};
  for (const substrate of CLI_SUBSTRATES) {
    const cap = isRecord(stored) ? clampSprintMaxTasks(stored[substrate]) : null;
    if (cap !== null) caps[substrate] = cap;
  }
  return caps;
}

export function flooredIdleSessionReview(stored: unknown): IdleSessionReviewConfig {
  const review = filledBlock(IDLE_SESSION_REVIEW_DEFAULTS, stored);
  if (review.thresholdMinutes > 0) return review;
  // Every session would count as idle at once.
  return { ...review, thresholdMinutes: IDLE_SESSION_REVIEW_DEFAULTS.thresholdMinutes };
}

/** The master switch is settled here, so that no caller has to look at two. */
export function flooredWebViewer(stored: unknown): WebViewerConfig {
  const viewer = filledBlock(WEB_VIEWER_DEFAULTS, stored);
  if (viewer.enabled) return viewer;
  return { enabled: false, agentObserve: false, agentDrive: false, persistLogin: false };
}

/** Sensible bounds of the numbers are up to the verification engine, which reports what it changes. */
export function flooredVisualVerify(stored: unknown): VisualVerifyConfig {
  const verify = filledBlock(VISUAL_VERIFY_DEFAULTS, stored);
  return {
    ...verify,
    defaultType: oneOf(VERIFICATION_TYPES, verify.defaultType, VISUAL_VERIFY_DEFAULTS.defaultType),
    devServerPorts: verify.devServerPorts.filter(isPort),
    mobileDriveEngine: oneOf(MOBILE_DRIVE_ENGINES, verify.mobileDriveEngine, 'auto'),
  };
}

function isPort(value: unknown): boolean {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 65_535;
}

/** Every member of `defaults`, as stored where the stored value is of the same type. */
function filledBlock<Block extends object>(defaults: Block, stored: unknown): Block {
  const sameType = Object.entries(defaults)
    .map(([name, floor]) => [name, floor, isRecord(stored) ? stored[name] : undefined] as const)
    .filter(
      ([, floor, value]) => typeof value === typeof floor && Array.isArray(value) === Array.isArray(floor),
    );
  return { ...defaults, ...Object.fromEntries(sameType.map(([name, , value]) => [name, value])) };
}
