// Pictures and drawn pages of hub chats. Events carry their paths, and pages read them through the whitelist.
export { normalizeClaudeImages, type Sniffed, sniffImage, type ToPng } from './claude-images.ts';
export { type ImgBlock, imageBlocks, pruneImageStash, setImageStash, stashImage } from './stash.ts';
export { createMediaTracker, fileMtime, fileStamp } from './tracker.ts';
export { codexImageRoots, isImagePath, isMediaPath, mediaAllowed, noteCodexImage } from './whitelist.ts';
