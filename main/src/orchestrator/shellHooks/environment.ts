/** What the scripts are told through their arguments and the environment of their agent, beside its run. */

/** An option of the gate: the agent decides about its calls, only our own files are kept from it. */
export const OWN_FILES_ONLY = '--own-files-only';

/** Tells chats apart that share the run of their session. */
export const PANEL_ID_ENV = 'HALVORAN_PANEL_ID';

/** The browser that the user had chosen by `BROWSER`, before openUrl.ts took that place. */
export const USER_BROWSER_ENV = 'HALVORAN_USER_BROWSER';
