/** The models that a provider offers, in the order in which pickers show them. */
export interface ModelCatalog {
  models: CatalogModel[];
  /** Null leaves it to the agent. */
  defaultModel: string | null;
}

export interface CatalogModel {
  /** What a selection stores. */
  id: string;
  label: string;
  description?: string;
  isDefault?: boolean;
  /** The exact model behind a name such as "opus". */
  resolvedModel?: string;
  /** Who serves the model to OMP. */
  ompProvider?: string;
}
