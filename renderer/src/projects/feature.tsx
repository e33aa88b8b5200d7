/** The repositories that the person has added, and how one more comes in. */
import type { Feature } from '../features';
import { FolderDrop } from './FolderDrop';
import { GoneFolders } from './GoneFolders';
import { NewRepository } from './NewRepository';
import { addProjectAction, ProjectMenu } from './ProjectMenu';
import './projects.css';

export const feature: Feature = {
  actions: [addProjectAction],
  RailTop: ProjectMenu,
  Background: () => (
    <>
      <FolderDrop />
      <NewRepository />
      <GoneFolders />
    </>
  ),
};
