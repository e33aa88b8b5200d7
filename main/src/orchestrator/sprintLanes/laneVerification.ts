/*
 * Finds, for each lane of a sprint, the newest verification request about it, and says whether the
 * lane has been tried again since. The requests of all the batch's runs come newest first from one
 * query, so the first that matches a lane is its latest. A request matches through its key or
 * through the task named in its deliverable.
 */
import type { DatabaseLike } from '../../../../shared/types/seams';
import type { LaneVerification } from '../../../../shared/types/sprintBatch';
import { isRecord } from '../../../../shared/utils/isRecord';
import { parsedJson } from '../../../../shared/utils/parsedJson';
import { readIfThere } from '../../database/olderSchema';
import { statement } from '../../database/statement';

interface RequestRow {
  run_id: string;
  /** "<run>:<task>:<attempt>", and more for a proof that is about no lane. */
  enqueue_key: string | null;
  deliverable_json: string | null;
  status: string;
  failure_class: string | null;
  error_message: string | null;
  attempt: number;
}

/**
 * `julianday` compares the times as times, not as text; the id settles ties. The order matters,
 * since `selectLaneVerifications` takes the first match.
 */
const requestsOfBatch = statement<[batchId: string], RequestRow>(`
  SELECT request.* FROM verification_requests request JOIN workflow_runs run ON run.id = request.run_id
  WHERE run.batch_id = ? AND request.setup_proof = 0 AND request.bootstrap_proof = 0
  ORDER BY julianday(request.enqueued_at) DESC, request.id DESC`);

interface VerifiedLane {
  taskId: string;
  ref: string | null;
  attempts: number;
}

/** By task; the latest verification of each lane. Without a queue of verifications there is none. */
export function selectLaneVerifications(
  db: DatabaseLike,
  batchId: string,
  lanes: readonly VerifiedLane[],
): Map<string, LaneVerification> {
  // Drops requests keyed like "r1:bootstrap:1". A request without a key stays, as its deliverable
  // may still name a task.
  const requests = (readIfThere(() => requestsOfBatch(db).all(batchId)) ?? []).filter(
    ({ enqueue_key: key }) => !key || !/:bootstrap:[^:]*$/.test(key),
  );
  const verifications = new Map<string, LaneVerification>();
  for (const lane of lanes) {
    const latest = requests.find((request) => isAbout(request, lane));
    if (latest) verifications.set(lane.taskId, toVerification(latest, lane.attempts));
  }
  return verifications;
}

function isAbout(
  { run_id, enqueue_key, deliverable_json }: RequestRow,
  { taskId, ref }: VerifiedLane,
): boolean {
  const deliverable = parsedJson(deliverable_json);
  const named = isRecord(deliverable) ? deliverable.taskRef : null;
  // The colon after the name keeps TASK-1 from matching a key of TASK-10. A lane without a ref is
  // matched by its id alone.
  return [taskId, ref].some(
    (name) => name && (enqueue_key?.startsWith(`${run_id}:${name}:`) || named === name),
  );
}

function toVerification(request: RequestRow, laneAttempts: number): LaneVerification {
  // "r1:TASK-004:2" gives 2. A key that does not end in a number falls back to the request's own
  // attempt. With the lane at 3 attempts, a result for 2 is stale.
  const keyed = /:(\d+)$/.exec(request.enqueue_key ?? '')?.[1];
  const laneAttempt = keyed ? Number(keyed) : request.attempt;
  return {
    status: request.status,
    failureClass: request.failure_class,
    errorMessage: request.error_message,
    laneAttempt,
    stale: laneAttempts > laneAttempt,
  };
}
