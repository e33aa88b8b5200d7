/**
 * What the rest of the main process stands on. Import each module by its own path: the first ones that run at a
 * start must not load the others.
 *
 *   halvoranDirectory, buildVariant, hostApplication   where the program keeps its files, and what kind of build it is
 *   spawnMarker, instanceRecord, dataDirectories       how instances that run side by side tell each other apart
 *   commandRunner                                      git and other tools, without a shell
 *   runElsewhere                                       the process that starts them in place of this one
 *   shellPath, loginShell, executables                 the PATH of the user's own shell, and what lies on it
 *   shellDetector, shellEscape, powerShell             the few command lines that do need a shell
 *   scriptRuntime, cliRuntimeScript                    a Node for helper scripts and for agents that are scripts
 *   windowsShim, windowsCommandLine                    command scripts in place of programs, on Windows
 *   processListing, processTree, processes/            who runs, and how a process ends with all it started
 *   shippedFile                                        where files are that ship with the program
 *   logger, devDebugLog                                the log; logFile and lineFile write it
 *   mutex, background, workSlices, lineReader          named locks, work nobody waits for, lines from a stream
 *   httpRequest, deadline                              one request to a server, and work that may not take for ever
 *   socketEndpoint                                     where processes on this computer reach the program
 *   sessionValidation, windowState, relaunchIntent     small services of requests, window and quit
 */
export {};
