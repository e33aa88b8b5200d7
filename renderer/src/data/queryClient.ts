import { notifyManager, QueryClient } from '@tanstack/react-query';
import { paints } from './paintSchedule';

notifyManager.setScheduler((callback) => paints.request(callback));

export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      // The main process is on this computer: it answers without a network, and a refusal is final.
      networkMode: 'always',
      retry: false,
      refetchOnWindowFocus: false,
      refetchOnReconnect: false,
    },
    mutations: { networkMode: 'always' },
  },
});
