import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { chmod, mkdir, rename, rm } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { parseMarkdownFrontmatter } from '../../../../shared/utils/frontmatter';
import { syncFile } from '../../utils/replaceFile';
import type { UpdateTransport } from '../processHttpExecutor';

/** What the feed offers: one version, and the file that brings it. */
export interface OfferedUpdate {
  version: string;
  releaseDate: string;
  releaseNotes?: string;
  /** Where the file is, seen from the feed. */
  path: string;
  /** In base64. */
  sha512: string;
}

export interface DownloadProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

/** The packager writes one such list for each platform, beside the files it names. */
const CHANNEL_FILES: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'latest-mac.yml',
  win32: 'latest.yml',
};

const MAX_CHANNEL_FILE_BYTES = 1024 * 1024;
const PROGRESS_INTERVAL_MS = 250;

/** No other platform has programs that replace themselves. */
export function hasUpdateFeed(platform: NodeJS.Platform): boolean {
  return platform in CHANNEL_FILES;
}

export async function readOffer(
  transport: UpdateTransport,
  feedUrl: string,
  platform: NodeJS.Platform,
): Promise<OfferedUpdate> {
  const { body } = await transport.get(besideFeed(feedUrl, CHANNEL_FILES[platform] ?? ''));
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of body) {
    size += chunk.length;
    if (size > MAX_CHANNEL_FILE_BYTES) throw new Error('The update feed is larger than it can be.');
    chunks.push(chunk);
  }
  return parseChannelFile(Buffer.concat(chunks).toString('utf8'));
}

/** Reads the fields of the file that stand on a line of their own; the lists below them repeat the same. */
function parseChannelFile(text: string): OfferedUpdate {
  const { frontmatter } = parseMarkdownFrontmatter(`---\n${text}\n---`);
  const { version, path, sha512, releaseDate = '' } = frontmatter;
  if (!version || !path || !sha512) throw new Error('The update feed names no version to download.');
  const releaseNotes = oneText(frontmatter.releaseNotes, text);
  return { version, path, sha512, releaseDate, ...(releaseNotes && { releaseNotes }) };
}

/** The notes, unless they are a list with some for each version. Several lines stand indented below the field. */
function oneText(notes: string | undefined, channelFile: string): string | undefined {
  if (!notes || /^[[{]/.test(notes)) return undefined;
  if (!/^[|>]/.test(notes)) return notes;
  const block = /^releaseNotes:.*\n((?: .*\n?|\r?\n)*)/m.exec(channelFile)?.[1] ?? '';
  const indent = /^ */.exec(block)?.[0] ?? '';
  return block
    .split(/\r?\n/)
    .map((line) => line.slice(indent.length))
    .join('\n')
    .trimEnd();
}

/** Answers the path of the file once it is whole and the one that the feed means. */
export async function downloadUpdate(
  transport: UpdateTransport,
  feedUrl: string,
  { path, sha512 }: OfferedUpdate,
  folder: string,
  onProgress: (progress: DownloadProgress) => void,
): Promise<string> {
  await rm(folder, { recursive: true, force: true }); // earlier updates
  await mkdir(folder, { recursive: true });
  await chmod(folder, 0o700); // nobody else may exchange the file before it is started
  const target = join(folder, fileNameOf(path));
  const unfinished = `${target}.partial`;

  const { body, totalBytes } = await transport.get(besideFeed(feedUrl, path));
  const hash = createHash('sha512');
  const meter = progressMeter(totalBytes ?? 0, onProgress);
  const watch = new Transform({
    transform(chunk: Buffer, _encoding, done) {
      hash.update(chunk);
      meter(chunk.length);
      done(null, chunk);
    },
  });
  await pipeline(body, watch, createWriteStream(unfinished));
  if (hash.digest('base64') !== sha512) {
    await rm(unfinished, { force: true });
    throw new Error('The downloaded update is damaged: its checksum does not match.');
  }
  syncFile(unfinished);
  await rename(unfinished, target);
  return target;
}

/** The feed chooses a name, not a place. */
function fileNameOf(path: string): string {
  const name = win32.basename(path); // knows both kinds of separators
  if (!/^[\w(]/.test(name)) throw new Error(`The update feed names no proper file: ${path}`);
  return name;
}

function besideFeed(feedUrl: string, path: string): string {
  return new URL(path, feedUrl.endsWith('/') ? feedUrl : `${feedUrl}/`).href;
}

function progressMeter(
  total: number,
  onProgress: (progress: DownloadProgress) => void,
): (bytes: number) => void {
  const startedMs = performance.now();
  let transferred = 0;
  let lastReportMs = 0;
  return (bytes) => {
    transferred += bytes;
    const nowMs = performance.now();
    if (nowMs - lastReportMs < PROGRESS_INTERVAL_MS && transferred !== total) return;
    lastReportMs = nowMs;
    const percent = total > 0 ? (transferred / total) * 100 : 0;
    const bytesPerSecond = Math.round(transferred / ((nowMs - startedMs) / 1000 || 1));
    onProgress({ percent, transferred, total, bytesPerSecond });
  };
}
