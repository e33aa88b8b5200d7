/** What each level changes in each built-in workflow. "standard" only says which models do the work. */
import type { AgentModelAlias, CanonicalAgentKey, EffortLevel } from '../agents';
import {
  type FanOutInnerStep,
  type HalvoranWorkflowName,
  isHalvoranWorkflowName,
  type WorkflowStep,
} from '../types/workflows';
import type { TuningLevel } from './tuningLevels';

/** Steps are addressed as in stepKeys.ts. */
export interface TuningPreset {
  /**
   * Agents that are not listed keep what the definition says about them. The pins of "standard"
   * have a second use: a runtime mix falls back on them for agents it sends to Codex without a
   * model or effort of their own.
   */
  agentConfigs: AgentPins;
  /** Told to an agent about the work that removed steps leave to it. */
  promptAddenda?: Partial<Record<CanonicalAgentKey, string>>;
  /**
   * A key of two parts removes a step with its whole fan-out, one with "inner" a single link of
   * the chain. A key that matches nothing is passed over in silence, so a misspelt one shows only
   * in the tests. A phase that loses its last step goes too.
   */
  removeSteps?: readonly string[];
  /**
   * Members are replaced whole, so a new outputArtifact has to bring both its atype and its label.
   * The id cannot be patched, which keeps step keys valid when the preset is applied again.
   * Removal comes first, so a patch for a removed step has no effect.
   */
  outerStepPatches?: Record<
    string,
    Partial<Pick<WorkflowStep, 'retries' | 'optional' | 'name' | 'outputArtifact'>>
  >;
  /**
   * These values are flat, and applyTuningPreset assigns them without cloning. A member that holds
   * an object would need the clone that outer patches get.
   */
  innerStepPatches?: Record<string, Partial<Pick<FanOutInnerStep, 'optional' | 'name'>>>;
  /** Whether runs are graded when nobody says so; absent leaves it to the settings. */
  evalDefault?: boolean;
}

/**
 * Model and effort can be pinned separately. The efficient "compound-load" names only a model, so
 * an effort set in the definition would stay.
 */
type AgentPins = Partial<Record<CanonicalAgentKey, { model?: AgentModelAlias; effort?: EffortLevel }>>;

/** Null for "custom" and for workflows of the user's own. */
export function getTuningPreset(flow: string, level: TuningLevel): TuningPreset | null {
  // The name is checked before the lookup, since indexing an unknown flow by level would throw.
  // What comes back is the shared preset itself and not a copy, so callers must not write to it.
  return isHalvoranWorkflowName(flow) && level !== 'custom' ? PRESETS[flow][level] : null;
}

/**
 * Planner, ship and launch share these pins, so a change here reaches all three. As a fallback for
 * Codex, "context" at opus and high gives the strong model at medium, because Opus is placed one
 * rung lower there.
 */
const PLANNING_STANDARD: AgentPins = {
  context: { model: 'opus', effort: 'high' },
  'ui-prototype': { model: 'opus', effort: 'medium' },
  architecture: { model: 'opus', effort: 'high' },
  'adversarial-review': { model: 'opus', effort: 'high' },
  epics: { model: 'sonnet', effort: 'high' },
  tasks: { model: 'sonnet', effort: 'high' },
};

/**
 * Levels are not layered: an agent left out here would get the definition's own settings, not its
 * standard pin. Compared with standard, "epics" and "tasks" change model at the same effort, and
 * the other four go up one effort.
 */
const PLANNING_THOROUGH: AgentPins = {
  context: { model: 'opus', effort: 'xhigh' },
  'ui-prototype': { model: 'opus', effort: 'high' },
  architecture: { model: 'opus', effort: 'xhigh' },
  'adversarial-review': { model: 'opus', effort: 'xhigh' },
  epics: { model: 'opus', effort: 'high' },
  tasks: { model: 'opus', effort: 'high' },
};

/** Without the design track, and with the tasks made together with the epics. */
const PLANNING_EFFICIENT = {
  agentConfigs: {
    context: { model: 'sonnet', effort: 'medium' },
    epics: { model: 'sonnet', effort: 'medium' },
  },
  promptAddenda: {
    epics:
      'No other agent splits your epics into tasks in this run. Return with every epic its complete list of tasks, ' +
      'each with title, body, acceptance criteria, the files it will touch and the tasks it waits for. A small idea ' +
      'gets no epics, only its tasks.',
  },
  removeSteps: ['refine/ui-prototype', 'refine/architecture', 'refine/adversarial-review', 'refine/tasks'],
  outerStepPatches: {
    'refine/epics': { outputArtifact: { atype: 'decomposed-stories', label: 'Decomposed stories' } },
  },
} satisfies TuningPreset;

/**
 * "write-tests" has no pin here and keeps what the definition says. If that is nothing either, a
 * mix that sends it to Codex ends at the default there, the quick model at medium effort.
 */
const SPRINT_STANDARD: AgentPins = {
  'dependency-analyzer': { model: 'sonnet', effort: 'medium' },
  implement: { model: 'sonnet', effort: 'high' },
  'code-review': { model: 'opus', effort: 'high' },
  'task-verify': { model: 'opus', effort: 'medium' },
  'visual-verify': { model: 'opus', effort: 'medium' },
  'sprint-verify': { model: 'opus', effort: 'high' },
  'sprint-review': { model: 'opus', effort: 'high' },
  'address-review': { model: 'opus', effort: 'high' },
};

/**
 * Unlike standard, this pins "write-tests" too. Only the two reviews reach xhigh; at Codex that
 * becomes high, since rung 3 is lowered to 2 for Opus.
 */
const SPRINT_THOROUGH: AgentPins = {
  'dependency-analyzer': { model: 'opus', effort: 'medium' },
  implement: { model: 'opus', effort: 'high' },
  'write-tests': { model: 'opus', effort: 'high' },
  'code-review': { model: 'opus', effort: 'xhigh' },
  'task-verify': { model: 'opus', effort: 'high' },
  'visual-verify': { model: 'opus', effort: 'high' },
  'sprint-verify': { model: 'opus', effort: 'high' },
  'sprint-review': { model: 'opus', effort: 'xhigh' },
  'address-review': { model: 'opus', effort: 'high' },
};

/** Each task is implemented and verified, and nothing else. */
const SPRINT_EFFICIENT = {
  agentConfigs: {
    'dependency-analyzer': { model: 'sonnet', effort: 'low' },
    implement: { model: 'sonnet', effort: 'medium' },
    'task-verify': { model: 'sonnet', effort: 'medium' },
    'sprint-verify': { model: 'sonnet', effort: 'medium' },
    'sprint-review': { model: 'sonnet', effort: 'high' },
    'address-review': { model: 'sonnet', effort: 'medium' },
  },
  promptAddenda: {
    implement:
      'This run has no write-tests and no code-review stage after you. Write the tests that your change needs, and ' +
      'read your own diff for faults before you return.',
  },
  removeSteps: [
    'execute/execute-tasks/inner/write-tests',
    'execute/execute-tasks/inner/code-review',
    'execute/execute-tasks/inner/visual-verify',
  ],
} satisfies TuningPreset;

/**
 * The type asks for an entry for each built-in workflow at each level but "custom", so a new
 * workflow does not compile until it has all three. Ship joins the planning and sprint presets by
 * spreading them, which works because the two name no agent in common; for a shared key the sprint
 * value would win. Its efficient level thus removes seven steps, four of planning and three of the
 * sprint. Launch at the efficient level has cheaper pins but keeps all its steps.
 */
const PRESETS: Record<HalvoranWorkflowName, Record<Exclude<TuningLevel, 'custom'>, TuningPreset>> = {
  planner: {
    efficient: { ...PLANNING_EFFICIENT, evalDefault: false },
    standard: { agentConfigs: PLANNING_STANDARD },
    thorough: { agentConfigs: PLANNING_THOROUGH },
  },
  sprint: {
    efficient: { ...SPRINT_EFFICIENT, evalDefault: false },
    standard: { agentConfigs: SPRINT_STANDARD },
    thorough: { agentConfigs: SPRINT_THOROUGH },
  },
  ship: {
    efficient: {
      agentConfigs: { ...PLANNING_EFFICIENT.agentConfigs, ...SPRINT_EFFICIENT.agentConfigs },
      promptAddenda: { ...PLANNING_EFFICIENT.promptAddenda, ...SPRINT_EFFICIENT.promptAddenda },
      removeSteps: [...PLANNING_EFFICIENT.removeSteps, ...SPRINT_EFFICIENT.removeSteps],
      outerStepPatches: PLANNING_EFFICIENT.outerStepPatches,
      evalDefault: false,
    },
    standard: { agentConfigs: { ...PLANNING_STANDARD, ...SPRINT_STANDARD } },
    thorough: { agentConfigs: { ...PLANNING_THOROUGH, ...SPRINT_THOROUGH } },
  },
  compound: {
    efficient: {
      agentConfigs: {
        'compound-load': { model: 'haiku' },
        compounder: { model: 'sonnet', effort: 'medium' },
        'compound-writeback': { model: 'sonnet', effort: 'low' },
      },
      evalDefault: false,
    },
    standard: {
      agentConfigs: {
        'compound-load': { model: 'sonnet', effort: 'medium' },
        compounder: { model: 'opus', effort: 'high' },
        'compound-writeback': { model: 'sonnet', effort: 'medium' },
      },
    },
    thorough: {
      agentConfigs: {
        'compound-load': { model: 'sonnet', effort: 'high' },
        compounder: { model: 'opus', effort: 'xhigh' },
        'compound-writeback': { model: 'opus', effort: 'medium' },
      },
    },
  },
  'verify-setup': {
    efficient: {
      agentConfigs: { 'verify-setup': { model: 'sonnet', effort: 'medium' } },
      evalDefault: false,
    },
    standard: { agentConfigs: { 'verify-setup': { model: 'opus', effort: 'medium' } } },
    thorough: { agentConfigs: { 'verify-setup': { model: 'opus', effort: 'high' } } },
  },
  launch: {
    efficient: {
      agentConfigs: {
        interview: { model: 'sonnet', effort: 'medium' },
        context: { model: 'sonnet', effort: 'medium' },
        'ui-prototype': { model: 'sonnet', effort: 'medium' },
        architecture: { model: 'sonnet', effort: 'high' },
        'adversarial-review': { model: 'sonnet', effort: 'high' },
        epics: { model: 'sonnet', effort: 'medium' },
        tasks: { model: 'sonnet', effort: 'medium' },
      },
      evalDefault: false,
    },
    standard: { agentConfigs: { ...PLANNING_STANDARD, interview: { model: 'opus', effort: 'high' } } },
    thorough: { agentConfigs: { ...PLANNING_THOROUGH, interview: { model: 'opus', effort: 'xhigh' } } },
  },
};
