/**
 * Whether the settings that a repository brings for agents may count.
 *
 *   projectTrust.ts              what the user has answered, and whether there is anything to ask about
 *   permissionTrustPrompter.ts   asks, once for each project
 */
export * from './permissionTrustPrompter';
export * from './projectTrust';
