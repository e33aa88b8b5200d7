/**
 * Shows the program without any agent tool: on a database and a sample project of its own, with scripts in place of
 * agents. Import each module by its own path: the boot must not load the rest.
 *
 *   demoBoot        whether this process is a demonstration, decided once and before the database opens
 *   demoSandbox     the sample project, made anew at each such start from seedFiles
 *   demoCliManager  the runtime on every lane; demoSeams is what single lanes offer besides
 *   demoRevision    what becomes of notes on a document
 *   scriptContext   what a script can do
 *   scripts/        what is played: for chats, for the planner and the sprint, and for workflows without a script of their own
 */
export {};
