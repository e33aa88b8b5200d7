import { LOCAL_HOST_ID } from '../../../../shared/types/hosts';
import type { LoggerLike } from '../../../../shared/types/seams';
import type { HostStore } from '../../orchestrator/hosts/hostStore';
import { HostsError } from '../../orchestrator/hosts/hostsError';
import type { ExecutionHost } from './executionHost';
import type { LocalHost } from './localHost';
import { SshHost } from './sshHost';
import type { SshTransport } from './sshTransport';

export interface HostRegistryDeps {
  store: Pick<HostStore, 'get'>;
  localHost: LocalHost;
  transport: SshTransport;
  appVersion: string;
  logger: LoggerLike;
}

/** Hands out the machine behind an id. */
export class HostRegistry {
  private readonly hosts = new Map<string, { label: string; host: SshHost }>();
  private readonly targets = new Set<string>();

  constructor(private readonly deps: HostRegistryDeps) {}

  /** Whoever has one keeps it, also when the machine is renamed meanwhile. */
  get(id: string): ExecutionHost {
    const { store, localHost, transport, appVersion, logger } = this.deps;
    if (id === LOCAL_HOST_ID) return localHost;
    const record = store.get(id);
    if (!record?.sshTarget || !record.remoteRoot || record.archivedAt !== null) {
      throw new HostsError('notFound', 'This machine is no longer in the list.');
    }
    const { label, sshTarget, remoteRoot } = record;
    const known = this.hosts.get(id);
    if (known?.label === label) return known.host;
    const host = new SshHost({ id, label, sshTarget, remoteRoot, appVersion, transport, logger });
    this.hosts.set(id, { label, host });
    this.targets.add(sshTarget);
    return host;
  }

  /** After a change of where the machine is. Its old connection ends by itself when nobody uses it. */
  invalidate(id: string): void {
    this.hosts.delete(id);
  }

  /** Does not wait. */
  closeAllMasters(): void {
    for (const target of this.targets) this.deps.transport.closeMaster(target);
    this.targets.clear();
  }
}
