/** One name for a repository, by which two computers find that they work on the same project. */
import { createHash, randomUUID } from 'node:crypto';
import { SYNC_LIMITS } from '../../../../shared/types/remoteSyncWire';

export const MAX_FINGERPRINT_LENGTH = SYNC_LIMITS.maxFingerprintLength;

/** Runs git in a folder, without a shell, and answers what it prints. */
export type GitRunner = (directory: string, args: readonly string[]) => Promise<string>;

export interface ProjectFingerprint {
  /** For people. */
  canonical: string;
  /** For the service. */
  wire: string;
}

/** Null without a remote that other computers could share. The remote's own text may hold a password and stays here. */
export async function fingerprintProject(
  projectPath: string,
  git: GitRunner,
): Promise<ProjectFingerprint | null> {
  const origin = await git(projectPath, ['remote', 'get-url', 'origin']).catch(() => null);
  const normalized = origin === null ? null : normalizeRemoteUrl(origin);
  if (normalized === null) return null;
  const canonical = canonicalFingerprint(normalized, await git(projectPath, ['rev-parse', '--show-prefix']));
  return { canonical, wire: wireFingerprint(canonical) };
}

/** Host and path, free of everything that differs between two ways of writing the same remote. */
export function normalizeRemoteUrl(raw: string): string | null {
  const text = raw.trim();
  const [, authority, urlPath] = URL_RE.exec(text) ?? [];
  if (authority !== undefined) {
    const host = authority.slice(authority.lastIndexOf('@') + 1).replace(/:\d*$/, '');
    return hostAndPath(host, urlPath!);
  }
  const isLocal = text.includes('://') || /^(\.{0,2}[\\/]|[a-z]:[\\/])/i.test(text); // "C:/app" is no host either
  const [, host, path] = (!isLocal && SCP_RE.exec(text)) || [];
  return host ? hostAndPath(host, path!) : null;
}

const URL_RE = /^(?:https?|ssh|git\+ssh|git):\/\/([^/?#]*)([^?#]*)/i;
/** As in "git@host:team/project.git". */
const SCP_RE = /^(?:[^\s/]*@)?([^\s/:@]+):([^\s?#]*)/;

function hostAndPath(host: string, rawPath: string): string | null {
  const path = rawPath
    .replace(/\/$/, '')
    .replace(/\.git$/, '')
    .replace(/^\/+/, '');
  // What a "/" in a password leaves behind would show a part of it.
  if (!host || !path || path.includes('@')) return null;
  return `${host.toLowerCase()}/${path}`;
}

/** `prefix` is the project's folder below the root of the repository, as git prints it. */
export function canonicalFingerprint(normalized: string, prefix: string): string {
  const folder = prefix
    .trim()
    .replaceAll('\\', '/')
    .replace(/^\/+|\/+$/g, '');
  return folder ? `${normalized}#${folder}` : normalized;
}

export function wireFingerprint(canonical: string): string {
  if (canonical.length <= MAX_FINGERPRINT_LENGTH) return canonical;
  return `sha256:${createHash('sha256').update(canonical).digest('hex')}`;
}

/** For a project that no other computer can have. */
export function localFingerprint(): string {
  return `local:${randomUUID()}`;
}
