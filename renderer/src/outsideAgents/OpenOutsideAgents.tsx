import { ArrowRight } from 'lucide-react';
import { Button } from '../components/basics/Button';
import { useAgentsStatus } from './agentsData';
import { openAgents } from './deeds';

/** The way there from the settings, while there is something to see. */
export function OpenOutsideAgents() {
  if (!useAgentsStatus().data?.running) return null;
  return (
    <Button look="bare" isSmall icon={ArrowRight} onClick={() => openAgents()}>
      See outside agents
    </Button>
  );
}
