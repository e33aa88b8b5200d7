import {
  isUnknownStreamEvent,
  type PersistedEvent,
  type ToolResultBlock,
  type UserBlock,
} from '../../../../shared/streamParser';

export interface DynamicWorkflowLaunch {
  taskId: string;
  wfRunId: string;
  /** Holds the journal and the transcripts of the agents. */
  transcriptDir: string;
  scriptPath: string;
}

export interface TaskNotification {
  taskId: string;
  status: string;
}

export interface DynamicWorkflowDetectorOptions {
  /** Once for each workflow, and again when the agent resumes it. */
  onLaunch(launch: DynamicWorkflowLaunch): void;
  /** For every background task of the agent, whatever it is. */
  onNotification(notification: TaskNotification): void;
}

/** The tool by which an agent of Claude Code starts a workflow. */
const WORKFLOW_TOOL = 'Workflow';

/** Notices in what an agent says that it has started a workflow, and that a background task has ended. */
export class DynamicWorkflowDetector {
  private readonly pendingCalls = new Set<string>();
  private readonly reportedTasks = new Set<string>();

  constructor(private readonly options: DynamicWorkflowDetectorOptions) {}

  handleEvent(event: PersistedEvent): void {
    if (isUnknownStreamEvent(event)) return;
    switch (event.type) {
      case 'assistant':
        for (const block of event.message.content) {
          if (block.type === 'tool_use' && block.name === WORKFLOW_TOOL) this.pendingCalls.add(block.id);
        }
        return;
      case 'user':
        for (const block of event.message.content) this.readUserBlock(block);
        return;
      case 'system':
        if (event.subtype !== 'task_notification') return;
        this.options.onNotification({ taskId: event.task_id, status: event.status });
    }
  }

  private readUserBlock(block: UserBlock): void {
    const text = block.type === 'text' ? block.text : resultText(block);
    if (block.type === 'tool_result' && this.pendingCalls.delete(block.tool_use_id)) this.reportLaunch(text);
    for (const notification of readNotifications(text)) this.options.onNotification(notification);
  }

  private reportLaunch(text: string): void {
    const launch = parseLaunchText(text);
    if (!launch || this.reportedTasks.has(launch.taskId)) return;
    this.reportedTasks.add(launch.taskId);
    this.options.onLaunch(launch);
  }
}

const RUN_ID = 'wf_[A-Za-z0-9-]+';

/** Reads the answer of the tool that starts workflows; null when it has started none. */
export function parseLaunchText(text: string): DynamicWorkflowLaunch | null {
  const find = (pattern: RegExp | string) => new RegExp(pattern).exec(text)?.[1]?.trim();
  const taskId = find(/Task ID:\s*(\S+)/);
  const transcriptDir = find(/Transcript dir:[ \t]*([^\n]*)/);
  const scriptPath = find(/Script file:[ \t]*([^\n]*)/);
  const wfRunId = find(`Run ID:\\s*(${RUN_ID})`) ?? runIdOfFolder(transcriptDir);
  return taskId && transcriptDir && scriptPath && wfRunId
    ? { taskId, wfRunId, transcriptDir, scriptPath }
    : null;
}

function runIdOfFolder(path = ''): string | undefined {
  return new RegExp(`(?:^|[\\\\/])(${RUN_ID})[\\\\/]*$`).exec(path)?.[1];
}

function* readNotifications(text: string): Generator<TaskNotification> {
  for (const [, content = ''] of text.matchAll(/<task-notification>([^]*?)<\/task-notification>/g)) {
    const taskId = /<task-id>([^<]+)</.exec(content)?.[1]?.trim();
    const status = /<status>([^<]+)</.exec(content)?.[1]?.trim();
    if (taskId && status) yield { taskId, status };
  }
}

function resultText({ content = '' }: ToolResultBlock): string {
  if (typeof content === 'string') return content;
  return content.map((part) => (part.type === 'text' ? part.text : '')).join('\n');
}
