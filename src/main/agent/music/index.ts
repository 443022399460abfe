/* Conversations beside a song: the music engine's tools, and what agents are told of them. */
export { clipBlocks } from './clips.ts';
export {
  forgetMusicIntro,
  hubMusicTools,
  isDelegated,
  musicIntro,
  musicLine,
  sessionMusicTools,
} from './conversation.ts';
export { forgetMusicHarness, musicSlimOn, musicSteering, stageTools } from './harness.ts';
export { ctxCapOf, forgetMusicTurn, type MusicProject, musicOf, newMusicTurn } from './project.ts';
export { type ClientRunner, cachedMusicToolSpecs, musicToolSpecs } from './specs.ts';
export { filesOfCall, projectOf } from './tools.ts';
