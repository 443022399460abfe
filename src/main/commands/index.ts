export { bgJobs, onBgChanged, onBgNotify } from './background.ts';
export { wsRun } from './foreground.ts';
export { ownGroup } from './process-group.ts';
export { sandboxSettings, sandboxSupported, setSandboxSettings } from './sandbox.ts';
export { commandEnvironment, commandShellName, findProgram, which } from './shell.ts';
