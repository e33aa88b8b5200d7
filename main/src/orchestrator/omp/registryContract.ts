/*
 * Checks that parsed JSON has the shape of a fleet registry, and cuts a good one down to what may
 * be shown. `parseRegistrySnapshot` tests the root fields in turn and stops at the first wrong
 * one, then has the schemas check all workers together, so that several errors among them can be
 * listed at once. `toFleetView` takes its result and passes a failure on unchanged.
 */
import { z } from 'zod';
import {
  FAILURE_REPORT_STATES,
  type FleetView,
  type FleetWorker,
  REPO_ACCESS_LEVELS,
  type RegistryFailure,
  type RegistryResult,
  SUPPORTED_REGISTRY_VERSION,
} from '../../../../shared/types/omp';
import { isRecord } from '../../../../shared/utils/isRecord';

/**
 * A field that is missing gets the same message as one of the wrong type.
 */
const text = z.string({ error: 'expected string' });
/**
 * The list may be left out, but null is refused.
 */
const texts = z.array(text, { error: 'expected array of strings' }).optional();
const object = <Shape extends z.ZodRawShape>(shape: Shape) =>
  z.looseObject(shape, { error: 'expected object' }); // the fleet may add fields
const allowed = z.boolean({ error: 'expected boolean' });

const scope = object({
  repo: object({
    path: text,
    access: z.enum(REPO_ACCESS_LEVELS, { error: 'expected a valid repo access level' }),
    include: texts,
    exclude: texts,
  }).optional(),
  shell: object({ allowed, commands: texts }).optional(),
  network: object({ allowed, domains: texts }).optional(),
  secrets: object({ allowed, names: texts }).optional(),
});

const failureReport = object({
  state: z.enum(FAILURE_REPORT_STATES, { error: 'expected a valid failure report state' }),
  idempotencyKey: text,
  transitionStatus: z.enum(['failed', 'dead'], { error: 'expected "failed" | "dead"' }),
  output: text,
  traceId: text.optional(),
  claimedBy: text.optional(),
  claimExpiresAt: z.number({ error: 'expected number' }).optional(),
  acknowledgedAt: text.optional(),
});

const workers = z.array(
  object({
    ...{ id: text, paneId: text, workspaceId: text, backend: text, model: text, task: text },
    ...{ label: text, status: text, spawnedAt: text, lastSeenAt: text, leaseExpiresAt: text },
    ...{ lastOutput: text, repoPath: text.optional(), allowedPaths: texts },
    scope: scope.optional(),
    failureReport: failureReport.optional(),
  }),
);

/** All of the registry or nothing: whoever reads half of a later version would show it wrongly. Never throws. */
export function parseRegistrySnapshot(data: unknown): RegistryResult {
  if (!isRecord(data)) return malformed('root: expected object');
  const { version, savedAt } = data;
  if (typeof version !== 'number') return malformed('version: expected number');
  // Comes before the other fields are looked at, so that a version with another layout is called
  // unsupported and not malformed.
  if (version !== SUPPORTED_REGISTRY_VERSION) return { ok: false, reason: 'unsupported-version', version };
  if (typeof savedAt !== 'string') return malformed('savedAt: expected string');
  // Checked by hand because the `workers` schema sets no message of its own for a value that is no
  // array.
  if (!Array.isArray(data.workers)) return malformed('workers: expected array');
  const parsed = workers.safeParse(data.workers);
  if (!parsed.success) {
    const errors = parsed.error.issues.map(({ path, message }) => `workers${placeOf(path)}: ${message}`);
    return malformed(...errors);
  }
  // Hands on the workers as they came, not the copy that zod made. The cast rests on the check
  // above.
  return { ok: true, snapshot: { version, savedAt, workers: data.workers as FleetWorker[] } };
}

/** What the page may know of the fleet. */
export function toFleetView(result: RegistryResult): { ok: true; snapshot: FleetView } | RegistryFailure {
  if (!result.ok) return result;
  const { version, savedAt, workers: all } = result.snapshot;
  // Fields are picked by name, so `task`, `lastOutput`, the paths and whatever the fleet adds
  // later stay behind.
  const shown = all.map(({ id, label, model, status, backend, spawnedAt, lastSeenAt }) => ({
    ...{ id, label, model, status, backend, spawnedAt, lastSeenAt },
  }));
  return { ok: true, snapshot: { version, savedAt, totalWorkers: all.length, workers: shown } };
}

export function malformed(...errors: string[]): RegistryFailure {
  return { ok: false, reason: 'malformed', errors };
}

/**
 * Numbers are positions in an array and other parts are fields: `[0, 'scope', 'repo', 'access']`
 * becomes "[0].scope.repo.access", and an empty path becomes an empty string.
 */
function placeOf(path: readonly PropertyKey[]): string {
  return path.map((part) => (typeof part === 'number' ? `[${part}]` : `.${String(part)}`)).join('');
}
