export { needsReplaceAsk, pickOptions, savedPath, saveOptions } from './dialogs.ts';
export { exportRevealable, LOOP_PREVIEW_DIR, loopPreviewPath } from './previews.ts';
export { readReferenceDir } from './reference.ts';
