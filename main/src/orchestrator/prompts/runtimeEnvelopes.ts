/**
 * What an agent is told before its prompt when its runtime lacks something that our prompts take for granted. They
 * are written for Claude Code: its sub-agents, its names of tools, its way to ask.
 */
import type { AgentProvider, AgentRuntime } from '../../../../shared/agents';
import type { ExecutionModel } from '../../../../shared/types/executionModel';
import type { WorkflowPrompt } from '../workflowPrompt';

export type TurnKind =
  | 'launch'
  /** A person's message into a run that is at work. */
  | 'nudge'
  | 'resume'
  | 'programmatic-step';

export interface PromptRenderContext {
  provider: AgentProvider;
  runtime: AgentRuntime;
  executionModel?: ExecutionModel;
  turnKind: TurnKind;
  /** Whether a step's agent does the work itself ("direct") or hands it to a sub-agent. */
  stepDispatch?: 'direct' | 'delegated';
}

export const DEFAULT_RENDER_CONTEXT: PromptRenderContext = {
  provider: 'claude',
  runtime: 'claude-sdk',
  turnKind: 'launch',
};

const CODEX_ENVELOPE = `# Runtime adapter: Codex

The text below is written for another runtime. On yours it means the same Halvoran workflow semantics, with these words:

- "Have \`halvoran-<role>\` do it" and "delegate to \`halvoran-<role>\`": delegate with \`spawn_agent\`, with \`agent_type\` set to
  exactly that name, for example "halvoran-code-review". Then wait for its answer.
  Never substitute \`worker\`, \`explorer\` or another built-in role: they carry no instructions of the role.
- A delegate knows nothing of this conversation. Put the task, with its ref, and all that it needs into its message.
- A delegate must not write Halvoran state even though Codex gives it the \`halvoran_*\` tools. Tell it so. It hands back text,
  and you record what has to be recorded.
- If no native role of that name is available, do the work of the role yourself, by its instructions.
- "AskUserQuestion": call \`halvoran_request_user_input\` and wait for the answer.`;

const CODEX_DIRECT_STEP_ENVELOPE = `# Runtime adapter: Codex

This step runs its \`halvoran-*\` role DIRECTLY: you are that role. Where the text below has the role do something, do it
yourself, in this turn and by the instructions you were given, and start no other agent for it. What it says about recording
the result holds for you, too.`;

const PI_ENVELOPE = `# Runtime adapter: pi

The text below is written for another runtime. On yours, this holds:

- There is no delegation tool on this runtime. Where the text has \`halvoran-<role>\` do something,
  perform that role's work yourself, in this turn. First read the role's file,
  \`.claude/agents/halvoran-<role>.md\` in this worktree, and follow it: the name alone does not say what is expected. If the
  file is not there, do what the text below asks of the role, and never adopt an agent that merely shares the role.
- The role files use other names for your tools: Read, Write, Edit, Bash and Grep are \`read\`, \`write\`, \`edit\`, \`bash\` and
  \`grep\`, and for Glob, pi's pattern-search tool is \`find\`, not \`glob\`.
- The \`halvoran_*\` MCP tools are NOT available on this runtime. Where the text has you record something with one of them, put
  it at the end of your answer instead, complete and under a heading that names the tool. Never claim that it is recorded.
- At a human gate, report in your answer that the gate is reached and what there is to decide on. Then end your turn:
  do NOT invent an answer and do NOT proceed past it.`;

/** Null sends the prompts of a provider as they are. */
export const PROVIDER_PROMPT_ENVELOPES: Record<AgentProvider, string | null> = {
  claude: null,
  codex: CODEX_ENVELOPE,
  pi: PI_ENVELOPE,
  omp: null, // has sub-agents and our tools, under the names that our prompts use
};

/** For a step whose agent does the work itself. */
export const DIRECT_STEP_PROMPT_ENVELOPES: Partial<Record<AgentProvider, string>> = {
  codex: CODEX_DIRECT_STEP_ENVELOPE,
};

export function renderWorkflowPromptForRuntime(
  workflowPrompt: WorkflowPrompt,
  context: PromptRenderContext = DEFAULT_RENDER_CONTEXT,
): WorkflowPrompt {
  const envelope = envelopeFor(context);
  if (!envelope) return workflowPrompt;
  return { ...workflowPrompt, prompt: `${envelope}\n\n${workflowPrompt.prompt}` };
}

function envelopeFor({ provider, turnKind, stepDispatch }: PromptRenderContext): string | null {
  if (turnKind === 'nudge' || turnKind === 'resume') return null; // the conversation began with it
  const isDirectStep = turnKind === 'programmatic-step' && stepDispatch === 'direct';
  return (isDirectStep && DIRECT_STEP_PROMPT_ENVELOPES[provider]) || PROVIDER_PROMPT_ENVELOPES[provider];
}
