export { bgJobs, onBgChanged, onBgNotify } from './background.ts';
export { wsRun } from './foreground.ts';
export { sandboxSettings, sandboxSupported, setSandboxSettings } from './sandbox.ts';
export { commandShellName, findProgram } from './shell.ts';
