/** Proves to the cloud that whoever brings a login code is the program that asked for it. */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';

export interface PkcePair {
  verifier: string;
  challenge: string;
}

export function createPkcePair(): PkcePair {
  const verifier = randomBytes(32).toString('base64url');
  return { verifier, challenge: sha256(verifier).toString('base64url') };
}

export function createState(): string {
  return randomBytes(24).toString('base64url');
}

/** Takes as long whether they differ early or late. */
export function timingSafeEqualStr(one: string, other: string): boolean {
  return timingSafeEqual(sha256(one), sha256(other));
}

function sha256(text: string): Buffer {
  return createHash('sha256').update(text).digest();
}
