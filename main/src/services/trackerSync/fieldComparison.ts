/** Whether a text, a priority or a category has changed: one answer for all that ask, in both directions. */
import type { BacklogCategory, BacklogPriority } from '../../../../shared/types/backlog';
import type {
  CategoryMapping,
  PriorityMapping,
  TrackerFieldOptions,
} from '../../../../shared/types/trackerSync';
import type { ContentField } from './adapterTypes';
import { localCategoryForToken, resolveEffectiveCategoryMapping } from './categoryMapping';
import { isJoined, providerTokensEqual } from './fieldMapping';
import { normalizeDescription, splitBody } from './issueTexts';
import { localPriorityForToken, resolveEffectivePriorityMapping } from './priorityMapping';
import type { ConnectionRow } from './store';

export const CONTENT_FIELDS: readonly ContentField[] = ['title', 'description', 'priority', 'category'];

/** An item of the backlog. */
export interface LocalContent {
  title: string;
  body: string | null;
  priority: BacklogPriority;
  category: BacklogCategory;
}

/** An issue, or a baseline, which may lack a word that nobody has recorded yet. */
export interface RemoteContent {
  title: string;
  description: string | null;
  priority?: string | null;
  category?: string | null;
}

export interface FieldMappings {
  priority: PriorityMapping;
  category: CategoryMapping;
}

/** Without `options`, the words are those that every workspace begins with: enough to compare, not to send. */
export function fieldMappingsOf(
  connection: Pick<ConnectionRow, 'provider' | 'priority_mapping_json' | 'category_mapping_json'>,
  options: TrackerFieldOptions | null,
): FieldMappings {
  const { provider, priority_mapping_json, category_mapping_json } = connection;
  const { priorities = null, categories = null } = options ?? {};
  return {
    priority: resolveEffectivePriorityMapping(provider, priorities, priority_mapping_json),
    category: resolveEffectiveCategoryMapping(provider, categories, category_mapping_json),
  };
}

export function isSameRemotely(field: ContentField, one: RemoteContent, other: RemoteContent): boolean {
  switch (field) {
    case 'title':
      return one.title === other.title;
    case 'description':
      return normalizeDescription(one.description) === normalizeDescription(other.description);
    default: {
      const [first, second] = [one[field], other[field]];
      return first === undefined || second === undefined || providerTokensEqual(first, second);
    }
  }
}

/**
 * Whether both sides say the same. A tracker's word that means nothing here agrees with everything: the item kept its
 * own value when that word arrived, and sending this back would change the issue for no reason.
 */
export function agreesWithRemote(
  field: ContentField,
  local: LocalContent,
  remote: RemoteContent,
  mappings: FieldMappings,
): boolean {
  switch (field) {
    case 'title':
      return local.title === remote.title;
    case 'description': {
      const { description } = splitBody(local.body);
      return normalizeDescription(description) === normalizeDescription(remote.description);
    }
    case 'priority': {
      const { priority: token } = remote;
      if (token === undefined) return true;
      const isUnknown = localPriorityForToken(mappings.priority, token) === null;
      return isUnknown || isJoined(mappings.priority, local.priority, token);
    }
    case 'category': {
      const { category: token } = remote;
      if (token === undefined) return true;
      // An issue without a type came in with the category that every new item has.
      if (token === null && local.category === 'feature') return true;
      const isUnknown = token !== null && localCategoryForToken(mappings.category, token) === null;
      return isUnknown || isJoined(mappings.category, local.category, token);
    }
  }
}
