/** What an agent asks a person in the middle of its work, whatever tool the agent is. */

export interface QuestionOption {
  label: string;
  description?: string;
  preview?: string;
}

export interface QuestionPayload {
  /** Its answer travels under this text. */
  question: string;
  header: string;
  multiSelect: boolean;
  /** None: the answer is free text. */
  options: QuestionOption[];
  /** The asking tool's own id. */
  id?: string;
  /** The asking tool takes free text beside the options. */
  isOther?: boolean;
  /** A password or key: the agent gets it, and nothing keeps it. */
  isSecret?: boolean;
}

export interface QuestionAnswer {
  /** One text for each question, also where several options were picked. */
  answers: Record<string, string>;
  annotations?: unknown;
  /** Paths of files that go to the agent with the answer. */
  attachments?: string[];
}

export type QuestionStatus = 'pending' | 'answered' | 'timed_out';

/** An open question as its card shows it. */
export interface Question {
  id: string;
  runId: string;
  /** On what the agent works that asks, where a run has several: "TASK-12". */
  task?: string;
  /** Empty when the run is gone. */
  workflowName: string;
  toolUseId: string;
  questions: QuestionPayload[];
  status: QuestionStatus;
  /** ISO 8601, UTC. */
  createdAt: string;
  answeredAt: string | null;
  answerJson: string | null;
}

export interface QuestionCreatedEvent {
  question: Question;
}

/** The question no longer waits: it was answered, or its agent is gone. */
export interface QuestionAnsweredEvent {
  questionId: string;
  runId: string;
  status: QuestionStatus;
}
