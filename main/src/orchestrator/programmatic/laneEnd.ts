/*
 * Decides whether a lane may end after all its steps went well. objectToEnd looks at the commit
 * first and at the build folders second, and returns null or the first objection it meets. An
 * objection with a refusal cannot be waived; findingOf supplies the words for it.
 */
import {
  commitIntegrityExcerpt,
  committedBuildSlotsExcerpt,
  unverifiedBuildSlotsExcerpt,
} from './commitIntegrity';
import type { BuildSlotTreeReading, LaneEndReading } from './controllerTypes';
import { LANE_BUILD_SLOTS_DIR } from './laneBuildSlots';

/** What speaks against the end of a lane whose steps all went well. */
export interface LaneObjection {
  /** For the supervisor. */
  excerpt: string;
  /** Why the lane fails, for an objection that nobody can waive. */
  refusal?: string;
}

export function objectToEnd(
  { commit, buildSlots }: LaneEndReading,
  lane: { isShared: boolean; mayLeaveChanges: boolean },
): LaneObjection | null {
  // All three must hold: leftover changes are no objection once the lane has advanced HEAD, or
  // when it may leave them.
  if (commit.dirty && !commit.headAdvanced && !lane.mayLeaveChanges) {
    return { excerpt: commitIntegrityExcerpt(commit, lane.isShared) };
  }
  if (buildSlots.kind === 'clean') return null;
  const excerpt =
    buildSlots.kind === 'leak'
      ? committedBuildSlotsExcerpt(buildSlots.paths, lane.isShared)
      : unverifiedBuildSlotsExcerpt();
  return { excerpt, refusal: `${findingOf(buildSlots)} — refusing to mark integrated` };
}

function findingOf(buildSlots: Exclude<BuildSlotTreeReading, { kind: 'clean' }>): string {
  const where = `under ${LANE_BUILD_SLOTS_DIR}/`;
  if (buildSlots.kind === 'unknown') {
    return `git could not verify whether lane build output ${where} is committed (the directory exists on disk)`;
  }
  const { paths } = buildSlots;
  return `the lane-end committed tree carries lane build output ${where} (${paths.length} path(s), e.g. ${paths[0]})`;
}
