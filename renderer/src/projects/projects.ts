import { queryOptions, useQuery } from '@tanstack/react-query';
import { z } from 'zod';
import type { ListedProject } from '../../../shared/types/project';
import { queryClient } from '../data/queryClient';
import { remembered } from '../data/remembered';
import { requests } from '../data/requests';
import { useValue } from '../data/store';
import { journey } from '../frame/journey';
import type { Place } from '../frame/place';

export const projectsQuery = queryOptions({
  queryKey: ['projects'],
  queryFn: () => requests.projects.getAll(),
});

const chosenProjectId = remembered('project', z.int().nullable(), null);

/** Backlog, review and agents belong to the chosen project. */
export const chooseProject = (id: number): void => chosenProjectId.set(id);

/** What was open in each project when the person left it. */
const lastPlaces = new Map<number, Place>();

/** The person turns to another project. Its rail does not fit the session of the one before. */
export function openProject(id: number): void {
  const left = chosenOf(queryClient.getQueryData(projectsQuery.queryKey), chosenProjectId.get());
  const { current } = journey.get();
  chooseProject(id);
  // Every other screen shows the new project.
  if (left?.id === id || (current && current.view !== 'session')) return;
  if (left && current) lastPlaces.set(left.id, current);
  journey.update(({ before }) => ({
    current: lastPlaces.get(id),
    before: current ? [...before, current] : before,
  }));
}

/** After a project was added, changed or taken away. */
export const readProjectsAgain = (): Promise<void> => queryClient.invalidateQueries(projectsQuery);

/** As they are known to the page, or read when they are not. */
export const readProjects = (): Promise<ListedProject[]> => queryClient.ensureQueryData(projectsQuery);

/** Undefined until they are read. */
export const useProjects = (): readonly ListedProject[] | undefined => useQuery(projectsQuery).data;

export const useProject = (id: number): ListedProject | undefined =>
  useProjects()?.find((project) => project.id === id);

/** The chosen project, or the first while nobody has chosen. */
export const useCurrentProject = (): ListedProject | undefined =>
  chosenOf(useProjects(), useValue(chosenProjectId));

/** The same for whoever does not draw. */
export const readCurrentProject = async (): Promise<ListedProject | undefined> =>
  chosenOf(await readProjects(), chosenProjectId.get());

const chosenOf = (projects: readonly ListedProject[] | undefined, chosenId: number | null) =>
  projects?.find(({ id }) => id === chosenId) ?? projects?.[0];
