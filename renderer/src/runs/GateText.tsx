/*
 * Shows what a person needs to read before answering a gate. The text of the gate comes from the
 * pending inbox item with the same id as the ask, and the results come from the steps between the
 * previous human gate and the step that waits. Each such step gives its document or, failing that,
 * the text of its latest turn. Controls for judging findings one by one and for switching agents
 * follow when the item calls for them.
 */
import { SYSTEMIC_PAUSE_SOURCE_PREFIX } from '../../../shared/types/reviews';
import type { WorkflowRunRow } from '../../../shared/types/workflowRows';
import { flattenSteps, isHumanGate } from '../../../shared/types/workflows';
import type { Ask } from '../asks/ask';
import { Markdown } from '../components/documents/Markdown';
import { DocumentContent } from '../documents/DocumentContent';
import { useRunDocuments } from '../documents/documentsData';
import { LooselyNotedText } from '../documents/notes/NotedText';
import { refsToJudge } from '../inbox/asks/gateAsk';
import { useInboxItems } from '../inbox/inboxData';
import { textOf } from '../inbox/itemInWords';
import { JudgeEach } from '../inbox/JudgeEach';
import { useRunDefinition, useTurns } from './runsData';
import { SwitchAgents } from './SwitchAgents';

interface GateTextProps {
  ask: Ask;
  run: WorkflowRunRow;
  /** The step that waits for the answer. */
  before: string;
}

/** What is to be decided, above the answers: what the gate says, and what came of the steps since the last one. */
export function GateText({ ask, run, before }: GateTextProps) {
  // Undefined while the inbox loads or once the item is no longer pending. The results below do
  // not depend on it and still show.
  const item = useInboxItems(run.project_id, 'pending').data?.find(({ id }) => id === ask.id);
  const isPause = item?.source?.startsWith(SYSTEMIC_PAUSE_SOURCE_PREFIX);
  const steps = flattenSteps(useRunDefinition(run.id) ?? null);
  const turns = useTurns(run.id);
  const documents = useRunDocuments(run.id, run.project_id);
  // This is -1 when the definition has not loaded or does not know the step. Clamping to 0 makes
  // both slices empty, where a bare -1 would count from the end and take in nearly all steps.
  const end = steps.findIndex(({ id }) => id === before);
  // With steps plan, gate, build, check, gate and the last one waiting, end is 4 and lastGate is
  // 1, so build and check are shown. Without an earlier gate lastGate is -1 and the slice starts
  // at the first step.
  const lastGate = steps.slice(0, Math.max(0, end)).findLastIndex(isHumanGate);
  const results = steps.slice(lastGate + 1, Math.max(0, end)).flatMap((step) => {
    const document = documents.find(({ atype }) => atype === step.outputArtifact?.atype);
    // Turns with a task id belong to single lanes and would pass for the result of the whole step.
    // The last match wins, so a repeated step shows its newest text.
    const text = turns.findLast(({ stepId, taskId }) => stepId === step.id && !taskId)?.text;
    return document || text ? [{ step, document, text }] : [];
  });
  return (
    <div className="gate-text" tabIndex={0}>
      {item?.body && (
        <div className="doc">
          <Markdown text={textOf(item)} />
        </div>
      )}
      {results.map(({ step, document, text = '' }) =>
        document ? (
          <DocumentContent key={step.id} document={document} projectId={run.project_id} />
        ) : (
          <LooselyNotedText
            key={step.id}
            runId={run.id}
            title={step.name ?? step.id}
            text={text}
            isSettled={false}
          />
        ),
      )}
      {item && refsToJudge(item).length > 0 && <JudgeEach item={item} />}
      {isPause && <SwitchAgents run={run} />}
    </div>
  );
}
