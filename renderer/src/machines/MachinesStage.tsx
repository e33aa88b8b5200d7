/*
 * Draws the machines screen from the list of sections: each entry may put a part into the head of
 * the sheet and puts its main part into the body, in list order. What is left over stands beside
 * them while a project is open.
 */
import { ArrowLeft } from 'lucide-react';
import { Button } from '../components/basics/Button';
import { goBack } from '../frame/journey';
import { Sheet, SheetHead } from '../frame/Sheet';
import { useCurrentProject } from '../projects/projects';
import { LeftOver } from './leftOver/LeftOver';
import { sections } from './sections';
import './machines.css';

export function MachinesStage() {
  // Its id is also the key of the left-over pane, so ticks made for one project are dropped when
  // another one is opened.
  const project = useCurrentProject();
  const head = (
    <SheetHead
      title="Machines"
      back={
        <Button look="bare" isSmall icon={ArrowLeft} onClick={goBack}>
          Back
        </Button>
      }
    >
      {sections.map(({ id, Head }) => Head && <Head key={id} />)}
    </SheetHead>
  );
  return (
    <Sheet head={head}>
      <div className="split machines">
        <div className="machine-sections">
          {sections.map(({ id, Section }) => (
            <Section key={id} />
          ))}
        </div>
        {project && <LeftOver key={project.id} projectId={project.id} />}
      </div>
    </Sheet>
  );
}
