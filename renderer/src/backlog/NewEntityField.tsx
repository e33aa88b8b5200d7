import { EntryLine } from '../components/basics/EntryLine';
import { add, type NewEntity } from './deeds';

export interface NewEntityFieldProps {
  /** "An idea" */
  label: string;
  /** All but its title. */
  entity: Omit<NewEntity, 'title'>;
  /** In place of an entity as it is described here. */
  onAdd?: (title: string) => Promise<unknown>;
  hasFocus?: boolean;
  onClose?: () => void;
}

export function NewEntityField({ entity, onAdd, ...line }: NewEntityFieldProps) {
  const { entityType, projectId, parentEpicId, originatingIdeaId } = entity;
  const below = parentEpicId ?? originatingIdeaId ?? projectId;
  const addBelow = onAdd ?? ((title: string) => add({ ...entity, title }));
  return <EntryLine {...line} draftKey={`${entityType}:${below}`} onAdd={addBelow} />;
}
