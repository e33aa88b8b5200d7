import { ArrowLeft } from 'lucide-react';
import { Button } from '../components/basics/Button';
import { goBack } from '../frame/journey';
import { Sheet, SheetHead } from '../frame/Sheet';
import { sections } from './sections';
import './machines.css';

export function MachinesStage() {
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
      </div>
    </Sheet>
  );
}
