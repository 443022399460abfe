export * from './agent-paths.ts';
export * from './agents.ts';
export * from './audio-clips.ts';
export * from './audio-tools.ts';
export * from './automation.ts';
export * from './brief.ts';
export * from './commands.ts';
export { inSameBar, overlapping, relaid, type SongTime } from './continuity.ts';
export * from './delivery.ts';
export { DRUM_NAMES } from './drum-names.ts';
export * from './errors.ts';
export * from './events.ts';
export { fileNameOf } from './file-names.ts';
export * from './gestures.ts';
export * from './grid.ts';
export * from './library-args.ts';
export type * from './library-rows.ts';
export type * from './library-verbs.ts';
export { LYRIC_REMARKS, lyricRemark } from './lyric-remarks.ts';
export { isSameSong, lacksChanges, mergeSongs, mergeSongTexts } from './merge-songs.ts';
export * from './motifs.ts';
export * from './packed-tables.ts';
export * from './pitches.ts';
export {
  cutTuning,
  heardSecond,
  isSamePlace,
  type NoteChanges,
  noteChanges,
  sourceSecond,
} from './recorded-notes.ts';
export * from './requests.ts';
export * from './role-sounds.ts';
export * from './rows.ts';
export {
  type Foreign,
  SONG_FORMAT,
  SONG_VERSION,
  type SongFile,
  sameValue,
  writeSong,
} from './song-file.ts';
export * from './stages.ts';
export * from './strip-groups.ts';
export * from './strokes.ts';
export * from './timecode.ts';
export * from './timeline.ts';
export type * from './tool-replies.ts';
export * from './transitions.ts';
export * from './voice-quality.ts';
