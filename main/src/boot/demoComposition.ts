import type { AppServices } from '../ipc/services';
import { getDemoBootEnvironment } from '../services/demo/demoBoot';

/** The sample project, in the empty database of a demonstration. */
export function openDemoProject({ databaseService }: AppServices): void {
  const demo = getDemoBootEnvironment();
  if (!demo) return;
  const { id } = databaseService.createProject('Acme Habits', demo.projectPath);
  // Nobody needs to be asked about rules that we have written ourselves.
  databaseService.updateProject(id, { permission_trust: 'trusted' });
}
