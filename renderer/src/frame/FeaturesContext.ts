import { createContext } from 'react';
import type { Feature } from '../features';

/** For screens that are made of what several features bring. */
export const FeaturesContext = createContext<readonly Feature[]>([]);
