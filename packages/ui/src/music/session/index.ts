export { isAudioRunning, outputDevice, startMusicAudio, withLevels } from './audio.ts';
export { type Capability, capability, lackOfEngine, missingCapability, useMissingCapability } from './capability.ts';
export { finishBeforeClosing, musicClient } from './client.ts';
export { musicContextLines, musicContextText } from './context.ts';
export { tellLostSounds } from './lost-sounds.ts';
export {
  adoptOpenedProject,
  closeMusicProject,
  createMusicProject,
  openMusicProject,
  pickMusicProject,
  renameProject,
  resumeMusicProject,
} from './projects.ts';
export { type Fields, fieldsOf, listOf, numberOf, textOf, textsOf } from './replies.ts';
export {
  canEditProject,
  canRunMusicTools,
  currentProject,
  isMusicReadOnly,
  mayEditProject,
  reportMusicError,
  useMusicSession,
} from './store.ts';
export {
  musicRequest,
  runProjectTool,
  stageRequest,
  type ToolOptions,
  tryProjectTool,
  unansweredText,
} from './tools.ts';
export {
  beforePlayHooks,
  keepTransport,
  lockSeeking,
  seekLocked,
  seekToTick,
  setTransport,
  stripFaderPreview,
  togglePlay,
  type ValuePreview,
} from './transport.ts';
export { installMusicUndo } from './undo.ts';
