/*
 * Shows the output of a project's script as a list that follows its end, with a filter for problem
 * lines and a button to stop or run the script. LogsSheet gets the lines from `useLogLines` and
 * hands all of them, or the problems alone, to Lines, which draws just those near the visible
 * part. Text that is marked there comes back through `onSelect` and is offered to the agent in the
 * foot.
 */
import { useVirtualizer } from '@tanstack/react-virtual';
import { Play, Square } from 'lucide-react';
import { useRef, useState } from 'react';
import type { LogsPanelState, ToolPanel } from '../../../shared/types/panels';
import type { Session } from '../../../shared/types/session';
import { Ago } from '../components/basics/Ago';
import { Button } from '../components/basics/Button';
import { Mark } from '../components/basics/Mark';
import { Segments } from '../components/basics/Segments';
import { classes } from '../components/classes';
import { requests } from '../data/requests';
import { Sheet } from '../frame/Sheet';
import { attempt } from '../overlays/toastMessages';
import type { LogLine } from './logLines';
import { SelectedLines } from './SelectedLines';
import { ToolHead } from './ToolHead';
import { useLogLines } from './useLogLines';
import { useSelectedText } from './useSelectedText';

/**
 * Must agree with the height that the style sheet gives a line. Lines are not measured here, so
 * the places of all of them are worked out from this number.
 */
const LINE_PX = 19;
/**
 * Up to this far from the bottom, about two lines, the list still counts as being at its end and
 * goes along with new output.
 */
const AT_END_PX = 40;

/** What the project's script prints. */
export function LogsSheet({ session, panel }: { session: Session; panel: ToolPanel }) {
  // Any field may be absent, as before a first run. A missing exit code and an exit code of 0 both
  // show as idle, and another one as failed.
  const state = panel.state.customState as Partial<LogsPanelState>;
  const lines = useLogLines(panel, state.startTime);
  const [filter, setFilter] = useState<'all' | 'problems'>('all');
  const [selected, setSelected] = useState('');
  // Taken from all lines whatever the filter says, so that the number on the Problems button stays
  // right while everything is shown.
  const problems = lines.filter(({ isProblem }) => isProblem);
  const { projects } = requests;
  return (
    <Sheet
      head={
        <ToolHead
          title="Logs"
          about={
            <>
              <Mark kind={state.isRunning ? 'run' : state.exitCode ? 'fail' : 'idle'} isCalm />{' '}
              {state.command}
              {state.startTime && (
                <>
                  , <Ago then={Date.parse(state.startTime)} />
                </>
              )}
            </>
          }
        >
          <Segments
            label="Lines"
            options={[
              { id: 'all', label: 'All' },
              { id: 'problems', label: `Problems ${problems.length}` },
            ]}
            value={filter}
            onChange={setFilter}
          />
          {state.isRunning ? (
            <Button
              isSmall
              icon={Square}
              onClick={() => attempt(() => projects.stopScript(session.projectId))}
            >
              Stop
            </Button>
          ) : (
            <Button
              isSmall
              icon={Play}
              onClick={() => attempt(() => projects.runScript(session.projectId, session.id))}
            >
              Run again
            </Button>
          )}
        </ToolHead>
      }
      foot={<SelectedLines session={session} text={selected} />}
    >
      <Lines lines={filter === 'all' ? lines : problems} onSelect={setSelected} />
    </Sheet>
  );
}

/**
 * Made once, since building a formatter costs far more than using it and each drawn line needs it.
 * It gives times such as 14:05:09.
 */
const TO_THE_SECOND = new Intl.DateTimeFormat('en-GB', { timeStyle: 'medium' });

interface LinesProps {
  lines: readonly LogLine[];
  /** Tells what the person has marked. */
  onSelect: (text: string) => void;
}

function Lines({ lines, onSelect }: LinesProps) {
  const scroller = useRef<HTMLDivElement>(null);
  // Watches the scrolling element itself, so marked text is told from whichever lines are in it.
  useSelectedText(scroller, onSelect);
  // oxlint-disable-next-line react/incompatible-library -- the page is built without React's compiler
  const list = useVirtualizer({
    count: lines.at(-1)?.text === '' ? lines.length - 1 : lines.length, // the next line has not begun
    getScrollElement: () => scroller.current,
    // The id stays with a line when the oldest ones are dropped and all indexes shift, so a row
    // keeps its identity. With the index as key, each row would seem to be another line.
    getItemKey: (index) => lines[index]?.id ?? index,
    estimateSize: () => LINE_PX,
    overscan: 30,
    anchorTo: 'end',
    followOnAppend: true,
    scrollEndThreshold: AT_END_PX,
  });
  const drawn = list.getVirtualItems();
  return (
    <div className="log" role="log" aria-label="Logs" aria-live="off" tabIndex={0} ref={scroller}>
      <div style={{ height: list.getTotalSize(), paddingTop: drawn[0]?.start ?? 0 }}>
        {drawn.map(({ index, key }) => {
          // The list may still name an index that a shorter set of lines no longer has, for
          // example after a change of filter. Nothing is drawn for it.
          const line = lines[index];
          return (
            line && (
              <div key={key} className={classes('log-line', line.isProblem && 'problem')}>
                <time>{TO_THE_SECOND.format(new Date(line.at))}</time>
                <span>{line.text}</span>
              </div>
            )
          );
        })}
      </div>
    </div>
  );
}
