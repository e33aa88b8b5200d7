/** What the scripts are told through the environment of their agent, beside the identity of its run. */

/** Tells chats apart that share the run of their session. */
export const PANEL_ID_ENV = 'HALVORAN_PANEL_ID';

/** The browser that the user had chosen by `BROWSER`, before openUrl.ts took that place. */
export const USER_BROWSER_ENV = 'HALVORAN_USER_BROWSER';
