export { needsReplaceAsk, pickOptions, savedPath, saveOptions } from './dialogs.ts';
export { exportRevealable, LOOP_PREVIEW_DIR, loopPreviewPath } from './previews.ts';
export { type ReferencePick, readReferenceDir } from './reference.ts';
