// Dudor: conversations that run in the Pi coding agent, one child process each.
export {
  proCommands,
  proFolded,
  proFork,
  proHistory,
  proKnows,
  proPrompt,
  proReset,
  proReturn,
  proRewind,
  proSeed,
  proSetAside,
  proSteer,
  proSwitchBranch,
  proTell,
  proTree,
  proUnqueue,
  setProExtension,
} from './conversations.ts';
export type { PiCall } from './dialogs.ts';
export { proExtensions, withoutCommands } from './extensions.ts';
export type { PiBare, PiTool } from './launch.ts';
export { piPath } from './paths.ts';
export { proAvailable, proInstall, proInstalled, proMissing, stormReads } from './runtime.ts';
export type { ProHooks } from './turn.ts';
export { stormRun } from './worker.ts';
