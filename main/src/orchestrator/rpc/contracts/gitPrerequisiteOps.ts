import type { GitIdentity, GitPrerequisite } from '../../../../../shared/types/gitPrerequisite';
import type { RequestEnvelope } from '../../../../../shared/types/requestEnvelope';

export interface GitPrerequisiteOps {
  /** `refresh` looks for git anew, for a user who has just installed it. */
  detect(request: { refresh: boolean }): Promise<GitPrerequisite>;
  /** Writes the user's own git settings. */
  setIdentity(identity: GitIdentity): Promise<RequestEnvelope<GitPrerequisite>>;
}

declare module '../context' {
  interface RpcContext {
    gitPrerequisiteOps?: GitPrerequisiteOps;
  }
}
