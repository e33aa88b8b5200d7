/**
 * Keeps a project's backlog equal on all of the user's computers, through the sync service of the cloud.
 *
 *   projection       what of an idea, epic or task travels, in values that mean the same everywhere
 *   hlc, canonical   how all computers order edits and compare values
 *   fingerprint      by what two computers find that they have the same project
 *   syncHttpClient   the service, request by request
 *   store/           what this computer remembers
 */
export {};
