import type {
  ControllerHost,
  FanOutDriver,
  GateContext,
  StepContext,
  StepReport,
  StepRunResult,
  StepStatus,
  WalkGateVerdict,
  WalkResult,
} from '../../main/src/orchestrator/programmatic/controllerTypes';
import { createRunDirectives } from '../../main/src/orchestrator/programmatic/runDirectives';
import { WorkflowController } from '../../main/src/orchestrator/programmatic/workflowController';
import type { FanOutInnerStep, WorkflowDefinition, WorkflowStep } from '../../shared/types/workflows';

type Details = Partial<WorkflowStep>;

/** A step whose agent bears its name. */
export function agentStep(id: string, details: Details = {}): WorkflowStep {
  return { id, name: id, agent: id, ...details };
}

export function gateStep(id: string, details: Details = {}): WorkflowStep {
  return { id, name: id, agent: 'human', human: true, ...details };
}

/** Either phases, or the steps of the only one. */
export function workflowOf(...steps: WorkflowStep[] | WorkflowStep[][]): WorkflowDefinition {
  const phases = (Array.isArray(steps[0]) ? steps : [steps]) as WorkflowStep[][];
  return {
    id: 'custom',
    phases: phases.map((own, index) => ({
      id: `p${index + 1}`,
      label: 'Phase',
      color: '#3b6dd6',
      steps: own,
    })),
  };
}

/** A step whose lanes walk the given chain; a text stands for a step whose agent bears that name. */
export function lanesStep(inner: (string | FanOutInnerStep)[], details: Details = {}): WorkflowStep {
  const chain = inner.map((one) => (typeof one === 'string' ? { id: one, agent: one } : one));
  return agentStep('execute-tasks', { fanOut: { over: 'tasks', inner: chain }, ...details });
}

export interface ScriptedLane {
  after?: string[];
  files?: string[];
  /** From an earlier walk. */
  settled?: 'integrated' | 'failed';
}

/** The lanes of a sprint, which a test may add to and remove from. */
export function scriptedLanes(
  lanes: Record<string, ScriptedLane> | string[],
  more: Partial<FanOutDriver> = {},
) {
  const items = new Map(
    Array.isArray(lanes) ? lanes.map((id): [string, ScriptedLane] => [id, {}]) : Object.entries(lanes),
  );
  const writes: string[] = [];
  const pick = <Field extends keyof ScriptedLane>(field: Field) =>
    new Map([...items].flatMap(([id, lane]) => (lane[field] ? [[id, lane[field]] as const] : [])));
  const driver: FanOutDriver = {
    resolveItems: () => [...items].flatMap(([id, { settled }]) => (settled ? [] : [id])),
    settledItems: () => pick('settled') as Map<string, 'integrated' | 'failed'>,
    dependencies: () => pick('after') as Map<string, string[]>,
    expectedFiles: () => pick('files') as Map<string, string[]>,
    driveLane: ({ itemId, status, currentStepId, attempt }) =>
      void writes.push([itemId, status, currentStepId, attempt && `#${attempt}`].filter(Boolean).join(' ')),
    ...more,
  };
  return {
    driver,
    items,
    writes,
    /** What each lane came to. */
    ends: () =>
      writes
        .filter((write) => / (integrated|failed|blocked)/.test(write))
        .map((write) => write.replace(/ #.*/, '')),
  };
}

export interface Turn extends StepContext {
  stepId: string;
}

/** What an agent does: its last words, "!" and what went wrong, or a whole result. */
export type Answer = string | null | StepRunResult | Promise<StepRunResult>;

export interface WalkScript {
  /** By step id, one answer for each turn; the last one stays. Steps without any succeed and say nothing. */
  agents?: Record<string, Answer[]> | ((turn: Turn) => Answer);
  gates?: Record<string, WalkGateVerdict[]>;
  host?: Partial<ControllerHost>;
  signal?: AbortSignal;
  resumeFromStepId?: string;
  completedStepIds?: string[];
}

/** A walk through a workflow in a world that does as it is told and remembers everything. */
export function scriptedWalk(definition: WorkflowDefinition, script: WalkScript = {}) {
  const turns: Turn[] = [];
  const gates: (GateContext & { stepId: string })[] = [];
  const timeline: string[] = [];
  const results: StepReport[] = [];
  const log: string[] = [];
  const directives = createRunDirectives();

  const host: ControllerHost = {
    reportStep: (stepId: string, status: StepStatus) => void timeline.push(`${stepId} ${status}`),
    requestHumanGate: async ({ id }, ctx) => {
      gates.push({ stepId: id, ...ctx });
      const answers = script.gates?.[id] ?? [];
      return (answers.length > 1 ? answers.shift() : answers[0]) ?? 'approve';
    },
    recordStepResult: (report) => void results.push(report),
    log: (level, message) => void log.push(`${level} ${message}`),
    ...script.host,
  };

  const runStep = async (
    { id }: WorkflowStep | FanOutInnerStep,
    ctx: StepContext,
  ): Promise<StepRunResult> => {
    const turn = { stepId: id, ...ctx };
    turns.push(turn);
    return toResult(await answerOf(script.agents, turn));
  };

  return {
    turns,
    gates,
    timeline,
    results,
    log,
    directives,
    run: (): Promise<WalkResult> =>
      new WorkflowController({ runStep }, host).run(
        'run-1',
        definition,
        script.signal,
        script.resumeFromStepId,
        script.completedStepIds,
        directives,
      ),
    /** The agents in the order in which they started, those of lanes as "t1:implement". */
    order: () => turns.map(({ stepId, item }) => (item ? `${item.id}:${stepId}` : stepId)).join(' '),
  };
}

function answerOf(agents: WalkScript['agents'], turn: Turn): Answer {
  if (typeof agents === 'function') return agents(turn);
  const answers = agents?.[turn.stepId] ?? [];
  return (answers.length > 1 ? answers.shift() : answers[0]) ?? null;
}

function toResult(answer: string | null | StepRunResult): StepRunResult {
  if (answer !== null && typeof answer === 'object') return answer;
  if (answer?.startsWith('!')) return { status: 'failed', error: answer.slice(1) };
  return { status: 'ok', resultText: answer };
}
