/*
 * Draws a backlog screen from fixed text: a sheet whose head has a filter field and two buttons,
 * over three columns of cards. It keeps no state and takes no props, so it looks the same at every
 * render. The progress parts come from the same helper as the board specimens, which keeps both
 * pictures alike.
 */
import { Plus, Search } from 'lucide-react';
import { Button } from '../../components/basics/Button';
import { Field } from '../../components/basics/Field';
import { Card } from '../../components/board/Card';
import { Sheet, SheetHead } from '../../frame/Sheet';
import { parts } from '../sections/BoardSpecimens';

/**
 * The cards are picked to differ: one is open and running, one is blocked, one asks, and two have
 * no mark. `parts()` without arguments stands beside a call with four states.
 */
export function BacklogStage() {
  // The columns use `minmax(0, 1fr)` so that a long title cannot push its column wider than the
  // other two.
  return (
    <Sheet
      head={
        <SheetHead
          title="Backlog"
          facts={
            <Field
              label="Find or filter"
              placeholder="Find or filter"
              icon={Search}
              keys="f"
              className="wide-only"
            />
          }
        >
          <Button isSmall icon={Plus} keys="i">
            Idea
          </Button>
          <Button look="main" isSmall keys="s">
            Start a sprint
          </Button>
        </SheetHead>
      }
    >
      <div
        className="split"
        style={{ gridTemplateColumns: 'repeat(3, minmax(0, 1fr))', padding: 8, gap: 16 }}
      >
        <div>
          <Card
            reference="IDEA-031"
            priority="P0"
            title="Offline tickets"
            about="Planner is writing stories"
            mark="run"
            parts={parts('complete', 'complete', 'complete', 'working')}
            isOpen
          />
          <Card reference="IDEA-038" title="Gift vouchers" parts={parts()} />
        </div>
        <div>
          <Card
            reference="TASK-642"
            priority="P0"
            title="Sign webhook retries, part 2"
            about="Partner hooks"
          />
          <Card
            reference="TASK-655"
            priority="P0"
            title="Accept Apple Pay"
            about="Waits for your certificate"
            mark="block"
          />
        </div>
        <div>
          <Card
            reference="TASK-657"
            priority="P2"
            title="Seat map on small screens"
            about="Codex asks about the legend"
            mark="ask"
          />
        </div>
      </div>
    </Sheet>
  );
}
