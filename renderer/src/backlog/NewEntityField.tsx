import { EntryLine } from '../components/basics/EntryLine';
import { add, type NewEntity } from './deeds';

interface NewEntityFieldProps {
  /** "An idea" */
  label: string;
  /** All but its title. */
  entity: Omit<NewEntity, 'title'>;
  hasFocus?: boolean;
  onClose?: () => void;
}

export function NewEntityField({ entity, ...line }: NewEntityFieldProps) {
  const { entityType, projectId, parentEpicId, originatingIdeaId } = entity;
  const below = parentEpicId ?? originatingIdeaId ?? projectId;
  return (
    <EntryLine {...line} draftKey={`${entityType}:${below}`} onAdd={(title) => add({ ...entity, title })} />
  );
}
