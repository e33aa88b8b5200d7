import { queryOptions, useQuery } from '@tanstack/react-query';
import { z } from 'zod';
import type { ListedProject } from '../../../shared/types/project';
import { openEnvelope } from '../data/answers';
import { queryClient } from '../data/queryClient';
import { remembered } from '../data/remembered';
import { useValue } from '../data/store';

const projectsQuery = queryOptions({
  queryKey: ['projects'],
  queryFn: async () => openEnvelope(await window.desktopApi.projects.getAll()),
});

const chosenProjectId = remembered('project', z.int().nullable(), null);

/** Backlog, review and agents belong to the chosen project. */
export const chooseProject = (id: number): void => chosenProjectId.set(id);

/** After a project was added, changed or taken away. */
export const readProjectsAgain = (): Promise<void> => queryClient.invalidateQueries(projectsQuery);

/** As they are known to the page, or read when they are not. */
export const readProjects = (): Promise<ListedProject[]> => queryClient.ensureQueryData(projectsQuery);

/** Undefined until they are read. */
export const useProjects = (): readonly ListedProject[] | undefined => useQuery(projectsQuery).data;

/** The chosen project, or the first while nobody has chosen. */
export const useCurrentProject = (): ListedProject | undefined =>
  chosenOf(useProjects(), useValue(chosenProjectId));

/** The same for whoever does not draw. */
export const readCurrentProject = async (): Promise<ListedProject | undefined> =>
  chosenOf(await readProjects(), chosenProjectId.get());

const chosenOf = (projects: readonly ListedProject[] | undefined, chosenId: number | null) =>
  projects?.find(({ id }) => id === chosenId) ?? projects?.[0];
