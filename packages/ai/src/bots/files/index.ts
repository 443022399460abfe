export { AVATAR_COLORS, AVATAR_SHAPES, readAvatar, readBotFile, writeAvatar, writeBotFile } from './bot-file.ts';
export {
  coreOf,
  forgetMemoryEntry,
  type Memories,
  memoryLine,
  memoryProblem,
  memoryPrompt,
  memoryShown,
  memoryUpdateNote,
  putMemoryEntry,
  restoreMemoryEntry,
  withoutFormer,
} from './memory.ts';
export { memoryText, numbered, readMemoryFile, writeMemoryFile } from './memory-file.ts';
export { mergeMemoryFiles } from './merge-memory.ts';
