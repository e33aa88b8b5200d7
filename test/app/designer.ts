/*
 * Plays the agent of a design session for the scripted model. It keeps no state: designStep works
 * out from the conversation in each request which round it is in and how many tools have answered,
 * and picks the next step from that. The page is really written to the worktree before it is
 * reported.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ModelRequest, ScriptedBlock } from '../model/scriptedModel';

const FILE = '.halvoran/prototype/index.html';
/**
 * Both phrases must occur word for word in what the program tells the agent, or the session or its
 * revision is not recognised.
 */
const KICKOFF = 'Begin the design session';
const REVISION = 'on the prototype. Please revise the page.';

export const halvoranTool = (name: string, input: object) =>
  [{ type: 'tool', name: `mcp__halvoran__halvoran_${name}`, input }] as ScriptedBlock[];

/**
 * What the agent of a design session does next: it shows a page with one button, and names that anew once a person
 * has commented on it. Undefined for any other agent.
 */
export function designStep({ body }: ModelRequest): ScriptedBlock[] | string | undefined {
  const messages = JSON.stringify(body.messages);
  if (!messages.includes(KICKOFF)) return undefined;
  const isRevision = messages.includes(REVISION);
  // Cutting at the last prompt keeps the tool results of earlier rounds out of the count.
  const turn = messages.slice(messages.lastIndexOf(isRevision ? REVISION : KICKOFF));
  const label = isRevision ? 'Export a month' : 'Export';
  // The messages are JSON text, so each quote in them is preceded by a backslash.
  const [, batch_id, attempt_id] = /batch_id \\"(\w+)\\" and attempt_id \\"(\w+)/.exec(turn) ?? [];
  const steps = [
    () => {
      writePage(body, label);
      return halvoranTool('report_artifact', { atype: 'interactive-prototype', label: 'Export', file: FILE });
    },
    () => halvoranTool('save_design_draft', { markdown: `A button "${label}".` }),
    () =>
      isRevision
        ? halvoranTool('ack_design_feedback', { batch_id, attempt_id })
        : halvoranTool('get_design_context', {}),
  ];
  // No result yet gives the first step, two give the third, and three run past the end and give
  // the closing words.
  return steps[turn.split('"tool_result"').length - 1]?.() ?? `The button says "${label}".`;
}

function writePage(body: ModelRequest['body'], label: string): void {
  const [, worktree = ''] = /working directory: ([^\\\s"]+)/i.exec(JSON.stringify(body)) ?? [];
  if (!worktree) throw new Error('The agent does not say where it works.');
  mkdirSync(join(worktree, '.halvoran/prototype'), { recursive: true });
  const page = `<!doctype html><style>body { font: 16px/1.5 sans-serif; padding: 40px; background: #e6f0f0 }</style>
    <main data-design-id="sheet"><h1>March</h1><p>42 hours</p>
    <button data-design-id="export" onclick="this.textContent = 'Saved'">${label}</button></main>`;
  writeFileSync(join(worktree, FILE), page);
}
