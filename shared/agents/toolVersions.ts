/** The one version of Codex whose interface for programs we speak. In a terminal any version will do. */
export const CODEX_EXECUTABLE_VERSION = '0.159.2';
