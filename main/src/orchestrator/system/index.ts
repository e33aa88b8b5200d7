/** What runs on this machine on the program's behalf: worktrees, processes, sockets, and ports, by probePort.ts. */
export * from './systemSnapshot';
