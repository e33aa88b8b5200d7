/** Which prototype counts where several could. Everybody who asks gets the same answer. */
import type { ArtifactType, PrototypeType } from '../../../../shared/types/artifacts';

export interface PrototypeCandidate {
  atype: ArtifactType;
  payloadJson: string | null;
  revision?: number;
}

export interface CurrentPrototype {
  artifactId: string;
  runId: string;
  atype: PrototypeType;
  /** Grows whenever the page changes. */
  revision: number;
  payloadJson: string | null;
  committed: boolean;
}

export function isPrototype(atype: ArtifactType): atype is PrototypeType {
  return atype === 'ui-prototype' || atype === 'interactive-prototype';
}

/** One with a page comes first, then one that can be tried out, then the one that was changed most often. */
export function comparePrototypes(one: PrototypeCandidate, other: PrototypeCandidate): number {
  return rank(other) - rank(one) || (other.revision ?? 0) - (one.revision ?? 0);
}

function rank({ atype, payloadJson }: PrototypeCandidate): number {
  return (payloadJson === null ? 0 : 2) + (atype === 'interactive-prototype' ? 1 : 0);
}
