/**
 * Artifacts that were kept in their project, where they outlive the run. Each lies in a folder of its own below the
 * project's store, with a manifest that tells all of it and copies of its files. Nothing here knows the database.
 */
import { constants, createWriteStream } from 'node:fs';
import { type FileHandle, mkdir, open, readdir, readFile, realpath, rename, rm } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { z } from 'zod';
import {
  ARTIFACT_POLICIES,
  ARTIFACT_SNAPSHOT_SCHEMA_VERSION,
  ARTIFACT_TYPES,
  ARTIFACTS_PER_IDEA,
  type Artifact,
  type ArtifactRenderMode,
  type ArtifactType,
  MAX_PROTOTYPE_HTML_BYTES,
  PROTOTYPE_HTML_RELPATH,
} from '../../../shared/types/artifacts';
import { isRecord } from '../../../shared/utils/isRecord';
import { parsedJson } from '../../../shared/utils/parsedJson';
import { isWithin } from '../utils/isWithin';

/** What a snapshot is made from. */
export interface ArtifactRow {
  id: string;
  run_id: string;
  session_id: string | null;
  atype: ArtifactType;
  label: string;
  step_origin: string | null;
  mode: ArtifactRenderMode;
  payload_json: string | null;
  source_ref: string | null;
  created_at: string;
  committed_at: string | null;
}

/** Manifests travel with the repository, so they may come from anywhere. */
const snapshotManifest = z.object({
  schemaVersion: z.number().default(ARTIFACT_SNAPSHOT_SCHEMA_VERSION),
  id: z.string(),
  runId: z.string(),
  sessionId: z.string().nullable().default(null),
  atype: z.enum(ARTIFACT_TYPES),
  label: z.string().default(''),
  mode: z.enum(['template', 'canvas']).default('template'),
  stepOrigin: z.string().nullable().default(null),
  sourceRef: z.string().nullable().default(null),
  payloadJson: z.unknown().transform((payload) => payload ?? null),
  files: z.array(z.string()).default([]),
  isNew: z.boolean().default(false),
  createdAt: z.string().default(''),
  committedAt: z.string().nullable().default(null),
});

export type SnapshotManifest = z.output<typeof snapshotManifest>;

const MANIFEST = 'manifest.json';

/** The id as the name of one folder. Ids of our own making stay as they are. */
export function safeRunId(id: string): string {
  return id.replace(/[^A-Za-z0-9_-]/g, '_') || '_';
}

export function resolveArtifactCommitDir(projectPath: string, configuredDir: string): string {
  return resolve(projectPath, configuredDir);
}

export function snapshotDirFor(store: string, runId: string, atype: string): string {
  return join(store, safeRunId(runId), atype);
}

export function manifestPathFor(store: string, runId: string, atype: string): string {
  return join(snapshotDirFor(store, runId, atype), MANIFEST);
}

export function buildSnapshotManifest(row: ArtifactRow, files: readonly string[] = []): SnapshotManifest {
  return {
    schemaVersion: ARTIFACT_SNAPSHOT_SCHEMA_VERSION,
    id: row.id,
    runId: row.run_id,
    sessionId: row.session_id,
    atype: row.atype,
    label: row.label,
    mode: row.mode,
    stepOrigin: row.step_origin,
    sourceRef: row.source_ref,
    payloadJson: parsedJson(row.payload_json) ?? null,
    files: [...files],
    isNew: false,
    createdAt: row.created_at,
    committedAt: row.committed_at,
  };
}

export function snapshotManifestToArtifact(manifest: SnapshotManifest): Artifact {
  const { schemaVersion: _version, files: _files, payloadJson, ...told } = manifest;
  return {
    ...told,
    committed: true,
    sessionOnly: false,
    isNew: false,
    payloadJson: payloadJson === null ? null : JSON.stringify(payloadJson),
  };
}

/** The files without which a snapshot is not whole: relative to the run's folder, and to `files` in the snapshot. */
export function requiredBytePaths({
  atype,
  payload_json,
}: Pick<ArtifactRow, 'atype' | 'payload_json'>): string[] {
  const parsed = parsedJson(payload_json);
  const { fileName, fileNames } = isRecord(parsed) ? parsed : {};
  const page = typeof fileName === 'string' ? fileName : undefined;
  if (ARTIFACT_POLICIES[atype].requiresPrototypeBytes) return [page ?? PROTOTYPE_HTML_RELPATH];
  if (atype === 'generic') return page ? [page] : [];
  if (atype !== 'screenshots' || !Array.isArray(fileNames)) return [];
  return [...new Set(fileNames.filter((name) => typeof name === 'string').map((name) => basename(name)))];
}

/**
 * Answers where the manifest lies, or null when the snapshot is not whole. It takes the place of the artifact's last
 * snapshot in one go, so that there is a whole one at any time.
 */
export async function snapshotCommittedArtifact(
  store: string,
  runFolder: string | null,
  row: ArtifactRow,
): Promise<string | null> {
  try {
    const folder = await folderForSnapshot(store, row);
    const unfinished = `${folder}.new`;
    await rm(unfinished, { recursive: true, force: true });
    await mkdir(join(unfinished, 'files'), { recursive: true });
    try {
      const files = requiredBytePaths(row);
      for (const file of files) await copyPlainFile(runFolder, file, join(unfinished, 'files'));
      const manifest = JSON.stringify(buildSnapshotManifest(row, files), null, 2);
      await pipeline([`${manifest}\n`], createWriteStream(join(unfinished, MANIFEST)));
      await swapIn(unfinished, folder);
    } finally {
      await rm(unfinished, { recursive: true, force: true });
    }
    return join(folder, MANIFEST);
  } catch {
    return null; // the artifact stays with its run, and the next attempt may find what was missing
  }
}

/** Two ideas of one run each keep their own document. */
async function folderForSnapshot(store: string, row: ArtifactRow): Promise<string> {
  const plain = snapshotDirFor(store, row.run_id, row.atype);
  if (!ARTIFACTS_PER_IDEA.includes(row.atype)) return plain;
  const taken = await readSnapshots(store, row.run_id, row.atype);
  const own = taken.find(({ manifest }) => manifest.sourceRef === row.source_ref);
  if (own) return own.folder;
  return taken.some(({ folder }) => folder === plain)
    ? `${plain}--${safeRunId(row.source_ref ?? '')}`
    : plain;
}

async function swapIn(unfinished: string, folder: string): Promise<void> {
  const replaced = `${folder}.old`;
  await rm(replaced, { recursive: true, force: true });
  const hadOne = await rename(folder, replaced).then(
    () => true,
    () => false,
  );
  try {
    await rename(unfinished, folder);
  } catch (error) {
    if (hadOne) await rename(replaced, folder);
    throw error;
  }
  await rm(replaced, { recursive: true, force: true });
}

/** Null for a manifest that is missing or tells of no artifact. */
export async function readManifest(path: string): Promise<SnapshotManifest | null> {
  try {
    const manifest = snapshotManifest.safeParse(JSON.parse(await readFile(path, 'utf8')));
    return manifest.success ? manifest.data : null;
  } catch {
    return null;
  }
}

/** The kept artifacts of a run, or those of one type. */
export async function loadCommittedSnapshots(
  store: string,
  runId: string,
  atype?: ArtifactType,
): Promise<SnapshotManifest[]> {
  return (await readSnapshots(store, runId, atype)).map(({ manifest }) => manifest);
}

export async function loadCommittedSnapshot(
  store: string,
  runId: string,
  atype: ArtifactType,
): Promise<SnapshotManifest | null> {
  return (await loadCommittedSnapshots(store, runId, atype))[0] ?? null;
}

async function readSnapshots(store: string, runId: string, atype?: ArtifactType) {
  const runFolder = join(store, safeRunId(runId));
  const names = await readdir(runFolder).catch(() => []);
  const snapshots = await Promise.all(
    names
      .filter((name) => !name.includes('.')) // one that is being written, or was replaced
      .sort()
      .map(async (name) => {
        const folder = join(runFolder, name);
        const manifest = await readManifest(join(folder, MANIFEST));
        return manifest && (!atype || manifest.atype === atype) ? [{ folder, manifest }] : [];
      }),
  );
  return snapshots.flat();
}

export function loadCommittedHtml(store: string, runId: string, atype: string): Promise<string | null> {
  return readPrototypePage(join(snapshotDirFor(store, runId, atype), 'files'));
}

/** Null for a page that is missing, too large, no plain file, or anywhere else than in the folder. */
export async function readPrototypePage(
  folder: string,
  path: string = PROTOTYPE_HTML_RELPATH,
): Promise<string | null> {
  try {
    return await withPlainFile(folder, path, async (file, size) =>
      size > MAX_PROTOTYPE_HTML_BYTES ? null : await file.readFile('utf8'),
    );
  } catch {
    return null;
  }
}

/** Agents name these files, and what is copied into a project may be published with it. */
async function copyPlainFile(folder: string | null, path: string, target: string): Promise<void> {
  if (!folder) throw new Error(`There is no folder that could hold ${path}.`);
  const copy = join(target, relative(folder, resolve(folder, path)));
  await withPlainFile(folder, path, async (file) => {
    await mkdir(dirname(copy), { recursive: true });
    await pipeline(file.createReadStream({ autoClose: false }), createWriteStream(copy));
  });
}

/** Opens a file that has to lie in the folder, whatever its name and the links on the way say. */
async function withPlainFile<Result>(
  folder: string,
  path: string,
  use: (file: FileHandle, size: number) => Promise<Result>,
): Promise<Result> {
  const root = await realpath(folder);
  const target = resolve(root, path);
  if (!isWithin(target, root) || !isWithin(await realpath(dirname(target)), root)) {
    throw new Error(`${path} lies outside its folder.`);
  }
  // A link is refused by the open itself, and a pipe without a writer must not hold it up.
  const file = await open(target, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
  try {
    const facts = await file.stat(); // of the very file that is read
    if (!facts.isFile()) throw new Error(`${path} is no plain file.`);
    return await use(file, facts.size);
  } finally {
    await file.close();
  }
}
