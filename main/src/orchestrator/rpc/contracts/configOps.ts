import type { AppConfig } from '../../../../../shared/types/config';
import type { RequestEnvelope } from '../../../../../shared/types/requestEnvelope';
import type { RunTypeDefault, RunTypeDefaultChange } from '../../../../../shared/types/sessionDefaults';

/** The settings as the page reads and changes them. */
export interface ConfigOps {
  getConfig(): Promise<RequestEnvelope<AppConfig>>;
  /** Replaces each given member as a whole. Leaves `runTypeDefaults` alone. */
  updateConfig(updates: Partial<AppConfig>): Promise<RequestEnvelope>;
  /** Changes the launch defaults of one kind of run. */
  applyRunTypeDefault(request: {
    key: string;
    op: RunTypeDefaultChange;
  }): Promise<RequestEnvelope<{ previous?: RunTypeDefault; config: AppConfig }>>;
}

declare module '../context' {
  interface RpcContext {
    configOps?: ConfigOps;
  }
}
