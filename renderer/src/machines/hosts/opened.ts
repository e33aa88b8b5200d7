import type { HostView } from '../../../../shared/types/hosts';
import { mainProcess } from '../../data/mainProcess';
import { Value } from '../../data/store';
import { attempt } from '../../overlays/toastMessages';

/** The machine whose name and address are being written; a new one without `host`. */
export const writtenHost = new Value<{ host?: HostView } | undefined>(undefined);

export interface OpenedTerminal {
  terminalId: string;
  host: HostView;
}

export const openedTerminal = new Value<OpenedTerminal | undefined>(undefined);

export const openTerminal = (host: HostView): Promise<void> =>
  attempt(async () => {
    const { terminalId } = await mainProcess.hosts.terminalOpen.mutate({ hostId: host.id });
    openedTerminal.set({ terminalId, host });
  });
