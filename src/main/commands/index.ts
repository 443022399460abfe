export { bgJobs, onBgChanged, onBgNotify } from './background.ts';
export { wsRun } from './foreground.ts';
export { ownGroup, requireFolder } from './process-group.ts';
export { sandboxed, sandboxSettings, sandboxSupported, setSandboxSettings } from './sandbox.ts';
export { commandEnvironment, commandShell, commandShellName, findProgram, which } from './shell.ts';
