import { useQuery } from '@tanstack/react-query';
import type { AppConfig } from '../../../shared/types/config';
import { queries } from './mainProcess';

/** The person's settings, once they are read. Whoever changes one invalidates `queries.config.get`. */
export function useSettings(): AppConfig | undefined {
  return useQuery(queries.config.get.queryOptions()).data;
}
