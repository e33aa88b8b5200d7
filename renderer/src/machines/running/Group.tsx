/*
 * Draws one process group as a table body of its own: a head row with the sums, a row for each
 * program, and between them the question that End opens. The kind of the group decides the words,
 * which useWords picks, and whether there is anything to end. Head and program rows both take
 * their figures from loadOf, so before rounding the programs add up to the head. A group of kind
 * "nobody" shows its head row alone.
 */
import { useState } from 'react';
import { AGENT_PROVIDER_LABELS, type AgentProvider } from '../../../../shared/agents/providers';
import { Button } from '../../components/basics/Button';
import { Mark } from '../../components/basics/Mark';
import { nameOfRun } from '../../runs/runInWords';
import { useRuns } from '../../runs/runsData';
import { markOf } from '../../sessions/railGroups';
import { useSession } from '../../sessions/sessionStore';
import { countPrograms, inMemory, type KnownProcess, type Load, loadOf, programOf } from '../processes';
import { Reaping } from '../Reaping';
import type { ProcessGroup } from './processGroups';

interface GroupProps {
  projectId: number;
  group: ProcessGroup;
  machineBytes: number;
}

/** What a session, a run or a terminal has running, with the way to end it. */
export function Group({ projectId, group, machineBytes }: GroupProps) {
  const [isEnding, setEnding] = useState(false);
  const { name, about, mark, consequence } = useWords(projectId, group);
  // Worked out again on each render, so the pids follow the latest snapshot even while the
  // question is open. If 11 and 12 have the parent 10, the selection is 10 alone, while Reaping is
  // still told of three processes.
  const { processes } = group;
  // What they have started ends with them, and may come and go until somebody has confirmed.
  const starters = processes.filter(({ ppid }) => !processes.some(({ pid }) => pid === ppid));
  // Such a group is already named after its program, so a row below would only repeat it.
  const programs = group.kind === 'nobody' ? [] : countPrograms(processes);
  return (
    <tbody>
      <tr className="starter">
        <td colSpan={2}>
          {mark}
          <b>{name}</b> <span className="dim">{about}</span>
        </td>
        <Figures of={loadOf(processes, machineBytes)} machineBytes={machineBytes} />
        <td className="num">
          {group.kind !== 'nobody' && (
            <Button look="bare" isSmall aria-label={`End ${name}`} onClick={() => setEnding(true)}>
              End
            </Button>
          )}
        </td>
      </tr>
      {isEnding && (
        <tr className="started">
          <td colSpan={5}>
            <Reaping
              projectId={projectId}
              selection={{ kind: 'row', pids: starters.map(({ pid }) => pid) }}
              processCount={processes.length}
              about={consequence}
              onClose={() => setEnding(false)}
            />
          </td>
        </tr>
      )}
      {programs.map(({ name: program, processes: same }) => (
        <tr key={program} className="started" title={same[0]?.command}>
          <td>
            <code>{program}</code>
          </td>
          <td className="dim">{partInWords(program, same)}</td>
          <Figures of={loadOf(same, machineBytes)} machineBytes={machineBytes} />
          <td />
        </tr>
      ))}
    </tbody>
  );
}

/**
 * Gives two cells without a row, so it has to stand inside a tr. The percentage is of one
 * processor and summed, so it can exceed 100.
 */
function Figures({ of: { cpu, memoryBytes }, machineBytes }: { of: Load; machineBytes: number }) {
  return (
    <>
      <td className="num">{Math.round(cpu)}%</td>
      <td className="num">{inMemory(memoryBytes, machineBytes)}</td>
    </>
  );
}

/**
 * The order of the checks matters: one agent process makes the whole row the agent's, even if the
 * others are suspected. A single process that fits none of them gets no words.
 */
function partInWords(program: string, processes: readonly KnownProcess[]): string {
  if (program === 'agentToolServer') return 'what Halvoran lends to the agent';
  if (processes.some(isAgent)) return 'the agent';
  if (processes.every((one) => one.bucket === 'suspected')) return 'runs on without the agent';
  return processes.length > 1 ? `${processes.length} processes` : '';
}

/**
 * useWords cuts the same suffix off to find the provider, so the two have to change together.
 */
const isAgent = ({ processType }: KnownProcess): boolean => processType.endsWith('-cli');

/**
 * The hooks stand before the switch because React needs them in the same order on each render,
 * whatever the kind. An id that fits no session or run leaves those undefined, and the general
 * words step in.
 */
function useWords(projectId: number, { kind, id, processes }: ProcessGroup) {
  const session = useSession(id);
  const run = useRuns(projectId).data?.find((known) => known.id === id);
  const host = useSession(run?.session_id ?? undefined);
  // Without an agent process, say when only a stray is left, the label is empty and a session
  // names no consequence.
  const provider = processes.find(isAgent)?.processType.replace('-cli', '') as AgentProvider | undefined;
  const agent = provider ? AGENT_PROVIDER_LABELS[provider] : '';
  switch (kind) {
    case 'session':
      return {
        name: session?.name ?? 'A chat in your own folder',
        about: agent,
        mark: session ? <Mark kind={markOf(session)} /> : <Mark kind="idle" />,
        consequence: agent ? `${agent} stops whatever it is doing. The chat stays.` : undefined,
      };
    case 'run':
      return {
        name: host?.name ?? (run ? nameOfRun(run) : 'A workflow'),
        about: `${run ? nameOfRun(run) : 'Workflow'}, ${agent}`,
        mark: <Mark kind="run" />,
        consequence: 'Its run is canceled. What it has done so far stays.',
      };
    // The id is a run's for a run-shell and otherwise the host's, so the name is sought as a
    // session first, then through the run's session.
    case 'terminal':
      return {
        name: session?.name ?? host?.name ?? 'A terminal',
        about: 'in a terminal',
        mark: <Mark kind="idle" label="Open" />,
        consequence: 'The terminal closes.',
      };
    case 'nobody':
      return {
        name: programOf(processes[0]?.command ?? ''),
        about: 'nobody here started it, so it stays',
        mark: <Mark kind="idle" label="Unknown" />,
        consequence: undefined,
      };
  }
}
