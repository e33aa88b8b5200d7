/** Files that the user pastes or attaches. They are written into the data directory, for agents to read. */
import { randomBytes } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { safeRunId } from '../../orchestrator/artifactSnapshots';
import { getHalvoranSubdirectory } from '../../utils/halvoranDirectory';
import { OWNER_ONLY_FOLDER } from '../../utils/ownerOnly';

export interface PastedImage {
  name: string;
  /** MIME. */
  type: string;
  dataUrl: string;
}

/** A session, a run, or a composer whose session does not exist yet. */
const OWNER = /^([0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}|[0-9a-f]{32}|pending_[0-9a-z]+)$/;

function assertAttachmentOwner(ownerId: unknown): asserts ownerId is string {
  if (typeof ownerId !== 'string' || !OWNER.test(ownerId)) {
    throw new Error(`"${String(ownerId)}" names no session that could own an attachment.`);
  }
}

/** Answers where the images lie, in their order. */
export async function saveImages(ownerId: string, images: readonly PastedImage[]): Promise<string[]> {
  const folder = await ownerFolder(ownerId);
  const paths: string[] = [];
  for (const { name, type, dataUrl } of images) {
    const path = join(folder, `${Date.now()}_${randomName()}.${attachmentExtension(name, type, 'png')}`);
    await writeFile(path, dataUrlBytes(dataUrl), { flag: 'wx' });
    paths.push(path);
  }
  return paths;
}

export async function saveLargeText(ownerId: string, text: string): Promise<string> {
  const path = join(await ownerFolder(ownerId), `text_${Date.now()}_${randomName()}.txt`);
  await writeFile(path, text, { flag: 'wx' });
  return path;
}

async function ownerFolder(ownerId: unknown): Promise<string> {
  assertAttachmentOwner(ownerId);
  const folder = getHalvoranSubdirectory('artifacts', safeRunId(ownerId));
  await mkdir(folder, OWNER_ONLY_FOLDER);
  return folder;
}

/** From the name, else from the MIME type. Both come from the page, and the answer becomes part of a path. */
export function attachmentExtension(name: string, type: string, fallback: string): string {
  const found = /\.([a-z0-9]{1,8})$/i.exec(name) ?? /^[a-z]+\/([a-z0-9]{1,8})(\+|;|$)/i.exec(type);
  return found?.[1] ?? fallback;
}

export function dataUrlBytes(dataUrl: string): Buffer {
  return Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
}

/** Seven digits to the base 36. */
function randomName(): string {
  return randomBytes(5).readUIntBE(0, 5).toString(36).slice(-7).padStart(7, '0');
}
