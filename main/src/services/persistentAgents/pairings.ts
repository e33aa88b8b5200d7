import {
  type PairingPayload,
  PERSISTENT_AGENT_PAIRING_TTL_MS,
} from '../../../../shared/types/persistentAgents';

/** What lets an agent in, while it can still be used. Token and brief are not among it: one answer had them. */
export class Pairings {
  private readonly remembered = new Map<string, { pairing: PairingPayload; expiresAt: number }>();

  constructor(private readonly now: () => Date) {}

  remember(connectionId: string, pairing: PairingPayload): void {
    const expiresAt =
      Date.parse(pairing.pairingExpiresAt ?? '') || this.now().getTime() + PERSISTENT_AGENT_PAIRING_TTL_MS;
    const withoutSecrets = { ...pairing, oneTimeToken: null, instructionBrief: null };
    this.remembered.set(connectionId, { pairing: withoutSecrets, expiresAt });
  }

  get(connectionId: string): PairingPayload | null {
    const known = this.remembered.get(connectionId);
    if (known && known.expiresAt > this.now().getTime()) return { ...known.pairing };
    this.forget(connectionId);
    return null;
  }

  forget(connectionId: string): void {
    this.remembered.delete(connectionId);
  }
}
