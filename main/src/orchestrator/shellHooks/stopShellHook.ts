/** Tells that the agent has finished its turn. */
import { tellProgram } from './hookProcess';

void tellProgram('interactive-turn-end');
