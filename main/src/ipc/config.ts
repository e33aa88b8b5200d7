/*
 * Reads the settings for the page and lets it change them within limits. A general update is
 * checked block by block and saved only if there is no objection, so it is taken whole or not at
 * all. Launch defaults per kind of run take a separate path, one entry at a time. Changes run
 * inside answering, which is given the logger and a message for failures.
 */
import {
  type AppConfig,
  isWebViewerConfigValue,
  REMOTE_SYNC_CONFIG_KEYS,
  WEB_VIEWER_CONFIG_KEYS,
} from '../../../shared/types/config';
import { isShortcutAction, parseKeybinding } from '../../../shared/types/keyboardShortcuts';
import type { LoggerLike } from '../../../shared/types/seams';
import { isRecord } from '../../../shared/utils/isRecord';
import type { ConfigOps } from '../orchestrator/rpc/contracts/configOps';
import type { ConfigManager } from '../services/configManager';
import { answering, refuse } from './requests';

interface ConfigOpsDeps {
  configManager: ConfigManager;
  logger: LoggerLike;
}

/** What the page may read and change of the settings. */
export function createConfigOps({ configManager, logger }: ConfigOpsDeps): ConfigOps {
  return {
    async getConfig() {
      return { success: true, data: configManager.getConfig() };
    },

    updateConfig: (updates) =>
      answering(logger, 'Failed to update config', async () => {
        // The map is left out without an objection, so a page that sends back all settings it has
        // read cannot overwrite entries changed in the meantime.
        const { runTypeDefaults: _changedEntryByEntry, ...allowed } = updates;
        // Must come before the save, since nothing is rolled back afterwards.
        const objection = objectionTo(allowed, configManager);
        if (objection) return refuse(objection);
        await configManager.updateConfig(allowed);
        return { success: true };
      }),

    applyRunTypeDefault: ({ key, op }) =>
      answering(logger, 'Failed to apply run type default', async () => ({
        success: true,
        data: await configManager.applyRunTypeDefault(key, op),
      })),
  };
}

type Availability = Pick<ConfigManager, 'isAgentsAvailable' | 'isRemoteSyncAvailable'>;

/**
 * Why an update is refused as a whole, or nothing. Only blocks are looked at in which a wrong value would do
 * harm; everything else is floored when it is read.
 */
function objectionTo(updates: Partial<AppConfig>, build: Availability): string | undefined {
  // The first objection found is the only one reported. A block that is absent or undefined is not
  // checked.
  const { webViewer, remoteSync, agents, keyboardShortcuts } = updates;
  // Availability comes before shape: where the build lacks the feature, even a well-formed block
  // is refused, including one that would switch it off.
  if (remoteSync !== undefined && !build.isRemoteSyncAvailable()) {
    return 'remoteSync is not available in this build';
  }
  if (agents !== undefined && !build.isAgentsAvailable()) return 'agents is not available in this build';
  return (
    objectionToSwitches('webViewer', WEB_VIEWER_CONFIG_KEYS, webViewer) ??
    objectionToSwitches('remoteSync', REMOTE_SYNC_CONFIG_KEYS, remoteSync) ??
    objectionToSwitches('agents', ['enabled'], agents) ??
    objectionToShortcuts(keyboardShortcuts)
  );
}

/** A text such as "false" would read as true further on. */
function objectionToSwitches(name: string, keys: readonly string[], block: unknown): string | undefined {
  if (block === undefined) return undefined;
  if (!isRecord(block)) return `${name} must be an object`;
  // Unknown names are looked for first, so { agentSteer: true } in webViewer is reported as no
  // setting although its value is a boolean. An empty block passes both searches.
  const unknown = Object.keys(block).find((key) => !keys.includes(key));
  if (unknown !== undefined) return `${name}.${unknown} is not a setting`;
  const wrong = Object.keys(block).find((key) => !isWebViewerConfigValue(block[key]));
  return wrong && `${name}.${wrong} must be true or false`;
}

/** A binding without a modifier would swallow a letter that somebody types. */
function objectionToShortcuts(shortcuts: unknown): string | undefined {
  if (shortcuts === undefined) return undefined;
  if (!isRecord(shortcuts)) return 'keyboardShortcuts must be an object';
  for (const [action, binding] of Object.entries(shortcuts)) {
    if (!isShortcutAction(action)) return `keyboardShortcuts.${action} is not an action`;
    // A binding that is not text counts as having no keys and gets the same refusal. 'mod+n'
    // passes, while 'shift+n' fails, because Shift alone still types a letter.
    const keys = typeof binding === 'string' ? parseKeybinding(binding) : null;
    if (!keys?.mod && !keys?.alt) return `keyboardShortcuts.${action} needs a key with Command, Ctrl or Alt`;
  }
  return undefined;
}
