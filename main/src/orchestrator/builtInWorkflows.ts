/** The documents that ship with the built-in workflows, in the folder `workflows` beside this file. */
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { HALVORAN_WORKFLOW_NAMES, type HalvoranWorkflowName } from '../../../shared/types/workflows';
import { parseMarkdownFrontmatter } from '../../../shared/utils/frontmatter';
import { shippedFile } from '../utils/shippedFile';
import type { BuiltInWorkflow } from './workflowStore';

/** For `WorkflowRegistry.ensureGlobalBuiltIns`. */
export function buildBuiltInWorkflows(): (BuiltInWorkflow & { name: HalvoranWorkflowName })[] {
  return HALVORAN_WORKFLOW_NAMES.map((name) => ({
    name,
    path: shippedFile(`orchestrator/workflows/${name}.md`),
  }));
}

/** What an agent is told that works with a person outside every workflow, and whose document ships with them. */
export function readBriefing(name: 'idea-session' | 'design'): string {
  return parseMarkdownFrontmatter(readFileSync(shippedFile(`orchestrator/workflows/${name}.md`), 'utf8'))
    .body;
}

export interface BundleDocument {
  /** The file's name without ".md"; for an agent, its key. */
  name: string;
  content: string;
}

export interface WorkflowBundle {
  name: string;
  commands: BundleDocument[];
  agents: BundleDocument[];
}

/** What lies in the folder of the same name beside a workflow's document. Empty when there is none. */
export function resolveWorkflowBundle(workflowPath: string | null): WorkflowBundle {
  if (!workflowPath) return { name: '', commands: [], agents: [] };
  const folder = workflowPath.replace(/\.md$/, '');
  return {
    name: basename(folder),
    commands: documentsIn(join(folder, 'commands')),
    agents: documentsIn(join(folder, 'agents')),
  };
}

function documentsIn(folder: string): BundleDocument[] {
  return markdownFilesIn(folder).map((file) => ({
    name: basename(file, '.md'),
    content: readFileSync(join(folder, file), 'utf8'),
  }));
}

function markdownFilesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
      .filter((file) => file.endsWith('.md'))
      .toSorted();
  } catch {
    return []; // a workflow need not bring agents or commands of its own
  }
}
