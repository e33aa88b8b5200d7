/*
 * Names the channels between the page and the main process in two constant tables, one for
 * requests from the page and one for what the main process pushes. Both have the same shape, group
 * over method over channel, so mapMethods can turn either into an object of functions. The keys
 * are what a caller writes and the string is what travels; they need not match, as
 * app.getVersionInfo uses "version:get-info". Some names are imported constants, which keeps them
 * equal to those in the types modules. Both sides have to use the same string.
 */
import {
  DESIGN_PROTO_SERVER_ENSURE_CHANNEL,
  DESIGN_PROTO_SERVER_EVENT_CHANNEL,
  DESIGN_PROTO_SERVER_HOST_COMMENT_CHANNEL,
  DESIGN_PROTO_SERVER_STOP_CHANNEL,
} from '../types/designProtoServer';
import { PROVIDERS_DETECT_CHANNEL } from '../types/onboardingDetection';

/** The page's named requests: a group, a method, its one channel. New operations belong into the RPC tree. */
export const REQUEST_CHANNELS = {
  app: {
    relaunch: 'app:relaunch',
    getVersionInfo: 'version:get-info',
  },
  updates: {
    check: 'updater:check',
    download: 'updater:download',
    install: 'updater:install',
  },
  dialogs: {
    openFile: 'dialog:open-file',
    openDirectory: 'dialog:open-directory',
  },
  projects: {
    create: 'projects:create',
    getAll: 'projects:get-all',
    update: 'projects:update',
    reorder: 'projects:reorder',
    delete: 'projects:delete',
    detectBranch: 'projects:detect-branch',
    listBranches: 'projects:list-branches',
    getRunningScript: 'projects:get-running-script',
    runScript: 'projects:run-script',
    stopScript: 'projects:stop-script',
  },
  sessions: {
    createQuick: 'sessions:create-quick',
    sendInput: 'sessions:input',
    openIdeaSession: 'sessions:open-idea-session',
    getInteractiveResumeState: 'sessions:get-interactive-resume-state',
    resumeInteractive: 'sessions:resume-interactive',
    getOrCreateMainRepo: 'sessions:get-or-create-main-repo',
    stop: 'sessions:stop',
    delete: 'sessions:delete',
    saveImages: 'sessions:save-images',
    saveLargeText: 'sessions:save-large-text',
    getLogs: 'sessions:get-logs',
  },
  panels: {
    create: 'panels:create',
    update: 'panels:update',
    delete: 'panels:delete',
    list: 'panels:list',
    setActive: 'panels:set-active',
    initialize: 'panels:initialize',
    checkInitialized: 'panels:checkInitialized',
    clearUnviewedContent: 'panels:clearUnviewedContent',
    continue: 'panels:continue',
    prepare: 'panels:prepare',
    queueInput: 'panels:queue-input',
    listQueuedInput: 'panels:list-queued-input',
    dequeueInput: 'panels:dequeue-input',
    getConversationMessages: 'panels:get-conversation-messages',
    getJsonMessages: 'panels:get-json-messages',
    getPrompts: 'panels:get-prompts',
  },
  claudePanels: {
    getModel: 'claude-panels:get-model',
    setModel: 'claude-panels:set-model',
    getFastMode: 'claude-panels:get-fast-mode',
    setFastMode: 'claude-panels:set-fast-mode',
    getFastModeState: 'claude-panels:get-fast-mode-state',
    getEffort: 'claude-panels:get-effort',
    setEffort: 'claude-panels:set-effort',
  },
  uiState: {
    getExpanded: 'ui-state:get-expanded',
    saveExpanded: 'ui-state:save-expanded',
  },
  models: {
    getCatalog: 'models:get-catalog',
  },
  providers: {
    detect: PROVIDERS_DETECT_CHANNEL,
  },
  ideas: {
    saveAttachments: 'ideas:save-attachments',
  },
  artifacts: {
    loadHtml: 'artifacts:load-html',
  },
  bugReport: {
    getPreview: 'bugReport:getPreview',
    resolveRun: 'bugReport:resolveRun',
    submit: 'bugReport:submit',
  },
  designProtoServer: {
    ensure: DESIGN_PROTO_SERVER_ENSURE_CHANNEL,
    stop: DESIGN_PROTO_SERVER_STOP_CHANNEL,
    hostComment: DESIGN_PROTO_SERVER_HOST_COMMENT_CHANNEL,
  },
  runs: {
    approve: 'halvoran:approveRun',
  },
  console: {
    log: 'console:log',
  },
} as const;

/** What the main process pushes on fixed channels: a group, a subscription method, its one channel. */
export const PUSH_CHANNELS = {
  sessions: {
    onUpdated: 'session:updated',
    onDeleted: 'session:deleted',
    onLoaded: 'sessions:loaded',
    onOutput: 'session:output',
  },
  panels: {
    onCreated: 'panel:created',
    onUpdated: 'panel:updated',
    onDeleted: 'panel:deleted',
    onActiveChanged: 'panel:activeChanged',
    onEvent: 'panel:event',
    onPromptAdded: 'panel:prompt-added',
    onResponseAdded: 'panel:response-added',
  },
  updates: {
    onEvent: 'updater:event',
  },
  designProtoServer: {
    onEvent: DESIGN_PROTO_SERVER_EVENT_CHANNEL,
  },
  console: {
    onMainLog: 'main-log',
  },
} as const;

/** Replaces each channel name of a table of groups by the function that `toMethod` makes of it. */
export function mapMethods<Method>(
  groups: Record<string, Record<string, string>>,
  toMethod: (channel: string, group: string, method: string) => Method,
): Record<string, Record<string, Method>> {
  // Rebuilds both levels from their entries and leaves the given table as it is. With { updates: {
  // check: 'updater:check' } } it calls toMethod('updater:check', 'updates', 'check') and puts the
  // result at updates.check. Every toMethod call happens here, once per method, and not when the
  // method is first used, so whatever toMethod does besides returning happens for the whole table
  // at once. A group without methods stays as an empty object. The return type has plain string
  // keys, so a caller who wants the exact group and method names checked has to supply that type
  // itself.
  return Object.fromEntries(
    Object.entries(groups).map(([group, methods]) => [
      group,
      Object.fromEntries(
        Object.entries(methods).map(([method, channel]) => [method, toMethod(channel, group, method)]),
      ),
    ]),
  );
}
