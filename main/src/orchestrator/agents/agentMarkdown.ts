/** Agents as the documents that Claude Code reads from `.claude/agents`. */
import { fenceScanner } from '../../../../shared/utils/markdownSections';
import type { EffectiveAgent } from './effectiveAgents';
import { mcpToolPattern } from './mcpGrants';

type RenderedAgent = Pick<
  EffectiveAgent,
  'agentKey' | 'description' | 'tools' | 'enabledMcps' | 'systemPrompt'
> & {
  /** The model's full id; the agent tool knows no aliases of ours. */
  model: string | null;
};

export function renderAgentMarkdown(agent: RenderedAgent): string {
  const { agentKey, description, tools, enabledMcps, model, systemPrompt } = agent;
  return [
    '---',
    `name: halvoran-${agentKey}`,
    `description: ${escapeYamlScalar(description)}`,
    `tools: ${[...tools, ...enabledMcps.map(mcpToolPattern)].join(', ')}`,
    ...(model ? [`model: ${escapeYamlScalar(model)}`] : []),
    '---',
    '',
    systemPrompt,
  ].join('\n');
}

const RESULT_SECTION = `## Result

Your last message is all that reaches whoever called you. Say in it what you did or found, name the files, and say what
is still open.`;

/** Whoever calls an agent reads only its last message, so every prompt says what belongs there. */
export function ensureResultSection(prompt: string): string {
  return resultSectionStart(prompt) === undefined ? joinBlocks(prompt, RESULT_SECTION) : prompt;
}

/** The addition stands among the instructions, before the section that describes the answer. */
export function extendPrompt(prompt: string, addition: string): string {
  const start = resultSectionStart(prompt) ?? prompt.length;
  return joinBlocks(prompt.slice(0, start), addition, prompt.slice(start));
}

function resultSectionStart(prompt: string): number | undefined {
  const isFenced = fenceScanner();
  let start = 0;
  for (const line of prompt.split('\n')) {
    if (!isFenced(line) && /^##\s+Result\s*$/i.test(line)) return start;
    start += line.length + 1;
  }
  return undefined;
}

function joinBlocks(...blocks: string[]): string {
  return blocks
    .map((block, index) => (index < blocks.length - 1 ? block.trimEnd() : block))
    .filter((block) => block !== '')
    .join('\n\n');
}

// YAML counts some characters beyond ASCII as line breaks too.
const CONTROL = /[\p{Cc}\u2028\u2029]/u;

/** A line break left as it is would let a description add lines of its own, such as a longer list of tools. */
function escapeYamlScalar(value: string): string {
  if (!/[:#]|^["']/.test(value) && !CONTROL.test(value)) return value;
  const quoted = JSON.stringify(value); // a JSON text means the same in YAML
  return quoted.replace(
    /[\x7f-\x9f\u2028\u2029]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  );
}
