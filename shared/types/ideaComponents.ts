/** The parts in which an idea is planned, and how far each of them has come. */

/** In the order in which they are shown. */
export const IDEA_COMPONENT_KEYS = ['idea-spec', 'prototype', 'architecture', 'epics', 'stories'] as const;
export type IdeaComponentKey = (typeof IDEA_COMPONENT_KEYS)[number];

export const IDEA_COMPONENT_LABELS: Record<IdeaComponentKey, string> = {
  'idea-spec': 'Idea spec',
  prototype: 'Prototype',
  architecture: 'Architecture',
  epics: 'Epics',
  stories: 'Stories',
};

/** What may be out of date once the idea's body has changed. The body is the spec itself, so that one never is. */
export const IDEA_COMPONENTS_STALE_ON_BODY_CHANGE = [
  'prototype',
  'architecture',
  'epics',
  'stories',
] as const;

export const IDEA_COMPONENT_PROGRESS = ['complete', 'incomplete', 'skipped'] as const;
export type IdeaComponentProgress = (typeof IDEA_COMPONENT_PROGRESS)[number];

export interface IdeaComponentState {
  component: IdeaComponentKey;
  /** One that has gone stale reads "incomplete". */
  state: IdeaComponentProgress;
  /** "flow" and "manual" say who has set it. "derived" follows from what the idea has. */
  source: string;
  sourceRunId: string | null;
  sourceSessionId: string | null;
  /** The version of the idea that it was made for. */
  builtAgainstVersion: number | null;
  staleAt: string | null;
  staleReason: string | null;
  updatedAt: string | null;
}

export type IdeaComponentChange =
  | {
      op: 'set-component-state';
      ideaId: string;
      component: IdeaComponentKey;
      state: IdeaComponentProgress;
      source: 'flow' | 'manual';
      sourceRunId?: string | null;
      sourceSessionId?: string | null;
      builtAgainstVersion?: number | null;
    }
  | { op: 'mark-stale'; ideaId: string; staleReason: string; components?: readonly IdeaComponentKey[] }
  | { op: 'clear-stale'; ideaId: string; component: IdeaComponentKey }
  | { op: 'delete-for-idea'; ideaId: string };

export interface IdeaComponentsResult {
  ideaId: string;
  /** All five, in the order of their keys. */
  states: IdeaComponentState[];
}

export interface IdeaComponentsChangedEvent extends IdeaComponentsResult {
  projectId: number;
}

/** Where the work on a part of an idea can be read. */
export interface IdeaArtifactLink {
  component: IdeaComponentKey;
  artifact: { id: string; runId: string; atype: string; label: string; committed: boolean } | null;
}
