import {
  IDEA_COMPONENTS_STALE_ON_BODY_CHANGE,
  type IdeaComponentKey,
} from '../../../../shared/types/ideaComponents';
import { extractArchDesignSection, extractIdeaSpecSection } from '../../../../shared/utils/markdownSections';

const BUILT_FROM_ARCHITECTURE: readonly IdeaComponentKey[] = ['epics', 'stories'];

/**
 * Which parts of an idea were built from what its body no longer says. The body is the specification itself, so that
 * part is never among them.
 */
export function componentsStaleForBodyChange(
  before: string | null,
  after: string | null,
): readonly IdeaComponentKey[] {
  const hasNewSpec = extractIdeaSpecSection(before) !== extractIdeaSpecSection(after);
  const hasNewArchitecture = extractArchDesignSection(before) !== extractArchDesignSection(after);
  return hasNewArchitecture && !hasNewSpec ? BUILT_FROM_ARCHITECTURE : IDEA_COMPONENTS_STALE_ON_BODY_CHANGE;
}
