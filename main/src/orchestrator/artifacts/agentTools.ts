/** How agents show people what they have made. */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import {
  ARTIFACT_TYPES,
  ARTIFACTS_PER_IDEA,
  type ArtifactType,
  MAX_PROTOTYPE_HTML_BYTES,
  PROTOTYPE_HTML_RELPATH,
} from '../../../../shared/types/artifacts';
import type { DatabaseLike } from '../../../../shared/types/seams';
import { replaceFile } from '../../utils/replaceFile';
import { ArtifactRouter, type CreateArtifact } from '../artifactRouter';
import { readPrototypePage } from '../artifactSnapshots';
import type { RunCaller } from '../mcpServer/agentCaller';
import { registerAgentTool, ToolRefusal } from '../mcpServer/toolRegistry';
import { shortText, titleText } from '../mcpServer/toolTexts';
import { listRunOwnedOrBatchIdeaIds } from '../runEntityOwnership';
import { findReported } from './artifactChanges';
import { isPrototype } from './currentPrototype';

export interface ArtifactToolDeps {
  db: DatabaseLike;
  /**
   * The page of a prototype is copied below this folder, and the fileName in its payload is
   * relative to it.
   */
  resolveRunFolder: (runId: string) => string;
}

/** A grade must not come from those who are graded. */
const REPORTABLE = ARTIFACT_TYPES.filter((atype) => atype !== 'eval-report');

/** These are drawn from the board. What an agent says in them would only be a second version of it. */
const DRAWN_FROM_IDEAS: readonly ArtifactType[] = [
  ...ARTIFACTS_PER_IDEA,
  'idea-summary',
  'decomposed-stories',
];

/**
 * Measured on the JSON text in UTF-16 units, not bytes; a payload of exactly this length passes.
 */
const LONGEST_PAYLOAD = 1_000_000;

const reportArtifactInput = z.object({
  atype: z.enum(REPORTABLE),
  label: titleText.describe('The title of its tab.'),
  payload: z
    .record(z.string(), z.unknown())
    .refine((payload) => JSON.stringify(payload).length <= LONGEST_PAYLOAD, 'The payload is too long.')
    .optional()
    .describe('For a document: {"markdown": "<the whole document>"}.'),
  file: shortText.optional().describe('For a prototype: the path of its page in your worktree.'),
});

/**
 * Only registers the tool. The router is fetched when a report arrives, so it has to be
 * initialized by then, not before this call.
 */
export function registerArtifactTool(deps: ArtifactToolDeps): void {
  registerAgentTool({
    name: 'halvoran_report_artifact',
    callers: ['flow', 'chat'],
    access: 'report',
    upfront: true,
    description:
      'Show people a document or prototype that you have made, as a tab of the run. Report it again after each ' +
      'change: the same tab then shows the new version.',
    input: reportArtifactInput,
    handler: (args, caller) => reportArtifact(deps, args, caller),
  });
}

async function reportArtifact(
  deps: ArtifactToolDeps,
  { atype, label, payload, file }: z.output<typeof reportArtifactInput>,
  caller: RunCaller,
) {
  const { runId, projectId, actor } = caller;
  // Without a payload the key stays absent, which keeps what is stored, whereas null would clear
  // it.
  const report: CreateArtifact = { op: 'create', actor, runId, atype, label };
  // The page is taken before the change is applied, because the payload is made of its hash. A
  // payload that the agent sends along with a prototype is not used.
  if (isPrototype(atype)) report.payloadJson = JSON.stringify(await takePage(deps, file, caller));
  else if (file !== undefined) {
    throw new ToolRefusal(
      'invalid_args',
      'Only a prototype has a file. Put a document into payload.markdown.',
    );
  } else if (payload) report.payloadJson = JSON.stringify(payload);
  const { artifactId } = await ArtifactRouter.getInstance().apply(projectId, aboutIdea(deps.db, report));
  return { artifact_id: artifactId };
}

/** Joins the report to the tab that the run has for its idea, with the title and content that this has already. */
function aboutIdea(db: DatabaseLike, report: CreateArtifact): CreateArtifact {
  // Of several ideas the first in the list is taken. Other types get an empty list, so their
  // reports pass through unchanged, as do those of runs without an idea.
  const [sourceRef] = DRAWN_FROM_IDEAS.includes(report.atype)
    ? listRunOwnedOrBatchIdeaIds(db, report.runId)
    : [];
  if (!sourceRef) return report;
  // The payload is left out rather than set to null, so applying the report cannot clear the
  // stored one. The idea goes in before the lookup, which needs it for types kept once per idea.
  const { payloadJson: _drawnFromTheBoard, ...told } = { ...report, sourceRef };
  const stored = findReported(db, told);
  // The stored label wins: a report labelled "Idea spec" about a tab called "Export" leaves it
  // "Export". Only a first report brings its own label.
  return stored ? { ...told, label: stored.label } : told;
}

/** Copies the page out of the worktree, which changes and goes away. The hash tells one version from the next. */
async function takePage(
  { resolveRunFolder }: ArtifactToolDeps,
  file: string | undefined,
  { runId, worktreePath }: RunCaller,
) {
  const page = file && worktreePath ? await readPrototypePage(worktreePath, file) : null;
  // Compared with null because an empty page is read as an empty string, which counts as a page.
  if (page === null) {
    const limit = `${MAX_PROTOTYPE_HTML_BYTES / 1024 / 1024} MB`;
    const reason = `Write the page to a plain file in your worktree, of at most ${limit}, and pass its path as file.`;
    throw new ToolRefusal('invalid_file', reason);
  }
  // The copy and the hash both come from the string read above, so an edit in the worktree
  // meanwhile cannot make them disagree.
  await replaceFile(join(resolveRunFolder(runId), PROTOTYPE_HTML_RELPATH), page);
  // The name is the same whatever the agent called its file, so only the hash can change the
  // payload: "one" then "two" differ, while "two" reported twice gives identical JSON.
  return { fileName: PROTOTYPE_HTML_RELPATH, sha256: createHash('sha256').update(page).digest('hex') };
}
