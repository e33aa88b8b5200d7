import { z } from 'zod';
import { remembered } from '../../data/remembered';

const layouts = z.enum(['unified', 'sides']);

/** How changes are shown: below each other, or side by side. */
export const diffLayout = remembered<z.infer<typeof layouts>>('diff layout', layouts, 'unified');
