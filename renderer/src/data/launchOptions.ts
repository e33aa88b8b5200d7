import { isWorkflowLaunchableRuntime, type WorkflowLaunchableRuntime } from '../../../shared/agents/runtimes';
import type { AppConfig } from '../../../shared/types/config';
import type { PermissionMode } from '../../../shared/types/permissionMode';
import { type LaunchDefaults, resolveRunTypeLaunchDefaults } from '../../../shared/types/sessionDefaults';

interface LaunchOptions extends Pick<LaunchDefaults, 'model' | 'permissionMode' | 'substrate'> {
  agentRuntime?: WorkflowLaunchableRuntime;
}

/** What a launch starts with when the person changes nothing: their choice for this kind of run, else for all. */
export function launchOptions(
  runTypeKey: string,
  permissionMode: PermissionMode | undefined,
  settings: Pick<AppConfig, 'runTypeDefaults' | 'defaultLaunchModel' | 'defaultAgentRuntime'>,
): LaunchOptions {
  const { model, substrate, agentRuntime, ...defaults } = resolveRunTypeLaunchDefaults(
    runTypeKey,
    settings.runTypeDefaults,
    {
      permissionMode,
      model: settings.defaultLaunchModel,
      agentRuntime: settings.defaultAgentRuntime,
    },
  );
  const options = { model, permissionMode: defaults.permissionMode, substrate };
  // Not every runtime can carry a run.
  return isWorkflowLaunchableRuntime(agentRuntime) ? { ...options, agentRuntime } : options;
}
