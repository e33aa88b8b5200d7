import { extractArchDesignSection, extractIdeaSpecSection } from '../../../../shared/utils/markdownSections';

export type StaleComponent = 'prototype' | 'architecture' | 'epics' | 'stories';

const ALL: readonly StaleComponent[] = ['prototype', 'architecture', 'epics', 'stories'];
const BUILT_FROM_ARCHITECTURE: readonly StaleComponent[] = ['epics', 'stories'];

/**
 * Which parts of an idea were built from what its body no longer says. The body is the specification itself, so that
 * part is never among them.
 */
export function componentsStaleForBodyChange(
  before: string | null,
  after: string | null,
): readonly StaleComponent[] {
  const hasNewSpec = extractIdeaSpecSection(before) !== extractIdeaSpecSection(after);
  const hasNewArchitecture = extractArchDesignSection(before) !== extractArchDesignSection(after);
  return hasNewArchitecture && !hasNewSpec ? BUILT_FROM_ARCHITECTURE : ALL;
}
