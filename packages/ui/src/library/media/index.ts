export { default as MediaPlayer } from './MediaPlayer.tsx';
export { SUBTITLE_FACES, trSubBox, trSubFace, trSubFont } from './subtitles/look.ts';
export { SubtitleOptions } from './subtitles/SubtitleOptions.tsx';
