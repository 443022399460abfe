export { bgJobs, onBgChanged, onBgNotify, timeLimited } from './background.ts';
export { wsRun } from './foreground.ts';
export { type Confinement, ownGroup, requireFolder, startCommand } from './process-group.ts';
export { sandboxed, sandboxSettings, sandboxSupported, setSandboxSettings } from './sandbox.ts';
export {
  commandEnvironment,
  commandShell,
  commandShellName,
  findProgram,
  installed,
  programFile,
  userEnvironment,
  which,
} from './shell.ts';
export { askUserPathBy, learnUserPath } from './user-path.ts';
