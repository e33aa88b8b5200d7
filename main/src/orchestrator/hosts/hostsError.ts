import { HOSTS_ERROR_NAMES, type HostsErrorKey } from '../../../../shared/types/hosts';

/** A refusal that the person can act on. Its message is written for them. */
export class HostsError extends Error {
  constructor(key: HostsErrorKey, message: string) {
    super(message);
    this.name = HOSTS_ERROR_NAMES[key];
  }
}
