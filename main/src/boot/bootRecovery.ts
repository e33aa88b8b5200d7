import type { LoggerLike } from '../../../shared/types/seams';
import { emitSeamError } from '../orchestrator/telemetrySink';
import { inBackground } from '../utils/background';

/**
 * What a start settles after the last process, in this order. A run that was cut off by a quit or a crash has kept
 * its status; these passes decide what becomes of it.
 */
const RECOVERY_PASSES = [
  'leftAgents', // the others hand on what these still work at
  'approvals',
  'questions',
  'idleReviews',
  'backlog',
  'verification',
  'runs',
  'feedback',
  'designHandoffs', // these ask how their runs came out
  'experiments',
  'landedSprints',
  'trackers',
  'usage',
] as const;

type RecoveryPass = (typeof RECOVERY_PASSES)[number];

/** Long sums over stored events, which nothing of the start depends on. */
const IN_BACKGROUND: readonly RecoveryPass[] = ['usage'];

/** Each pass belongs to the feature whose records it reads. */
export type RecoveryPasses = Partial<Record<RecoveryPass, () => unknown>>;

/** A pass that fails is reported, and the next one runs. The start never fails here. */
export async function runBootRecovery(given: readonly RecoveryPasses[], logger: LoggerLike): Promise<void> {
  for (const name of RECOVERY_PASSES) {
    for (const { [name]: pass } of given) {
      if (!pass) continue;
      if (IN_BACKGROUND.includes(name)) {
        inBackground(`[Main] boot recovery (${name})`, logger, pass);
        continue;
      }
      try {
        await pass();
      } catch (error) {
        logger.error(`[Main] Boot recovery failed at "${name}"`, { error: String(error) });
        emitSeamError('boot-recovery', error, { pass: name });
      }
    }
  }
}
